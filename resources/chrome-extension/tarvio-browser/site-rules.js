/** Sites that the app may not reach here. A pattern is a host, which stands for those below it too, or "*". */

async function read() {
  return (await chrome.storage.local.get('siteRules')).siteRules ?? []
}

async function write(siteRules) {
  await chrome.storage.local.set({ siteRules })
  return { rules: siteRules }
}

export const listSiteRules = async () => ({ rules: await read() })

export async function addSiteRule(pattern, effect = 'block') {
  const host = hostOf(pattern)
  if (!host) throw new Error('A pattern is required')
  return write([...(await read()).filter((rule) => rule.pattern !== host), { pattern: host, effect }])
}

export async function removeSiteRule(pattern) {
  const host = hostOf(pattern)
  return write((await read()).filter((rule) => rule.pattern !== host))
}

/** The rule for the smallest part of the web decides. */
export async function siteIsAllowed(url) {
  const host = (URL.parse(url ?? '')?.hostname ?? '').replace(/\.$/, '')
  const applies = ({ pattern }) => pattern === '*' || host === pattern || host.endsWith(`.${pattern}`)
  const [rule] = (await read()).filter(applies).sort((one, other) => other.pattern.length - one.pattern.length)
  return rule?.effect !== 'block'
}

/** Answers the whole address. */
export async function requireAllowed(url) {
  const isWhole = /^[a-z][a-z\d+.-]*:(?!\d)/i.test(url) // the name of a computer may stand before a port, too
  const address = URL.parse(isWhole ? url : `${/^(localhost|127\.)/.test(url) ? 'http' : 'https'}://${url}`)
  const isPage = address && ['http:', 'https:'].includes(address.protocol)
  if (!isPage && url !== 'about:blank') throw new Error(`No web address: ${url}`)
  await requireSite(address.href)
  return address.href
}

export async function requireSite(url) {
  if (!(await siteIsAllowed(url))) throw new Error(`permission denied: ${URL.parse(url).hostname} is blocked`)
}

function hostOf(pattern) {
  const text = `${pattern ?? ''}`.trim().replace(/^\*\./, '')
  return text === '*' ? text : URL.parse(text.includes('://') ? text : `http://${text}`)?.hostname.replace(/\.$/, '')
}
