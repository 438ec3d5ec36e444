const SETTING = /^org\.gnome\.system\.proxy\.?(\S*) (\S+) (.*)$/gm

/** In the form in which the desktop's own terminal hands it on to programs. `settings` is what `gsettings` lists of it. */
export function proxyOfGnome(settings: string): NodeJS.ProcessEnv {
  const values = new Map(
    Array.from(settings.matchAll(SETTING), ([, group, name, value]) => [
      `${group}.${name}`,
      value!.replaceAll("'", ''),
    ]),
  )
  if (values.get('.mode') !== 'manual') return {}
  const addressOf = (group: string) => {
    const host = values.get(`${group}.host`)
    return host ? `http://${host}:${values.get(`${group}.port`)}` : undefined
  }
  return {
    http_proxy: addressOf('http'),
    https_proxy: addressOf('https') ?? addressOf('http'), // many fill in the first field only
    no_proxy: values.get('.ignore-hosts')?.replace(/[[\] ]/g, ''),
  }
}
