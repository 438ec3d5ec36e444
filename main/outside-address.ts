/**
 * Every fixed address of an outside service is read through here, so that a test can put a server of its own in place of
 * them all: with `TARVIO_OUTSIDE_BASE` set, `https://<host>/<path>` is read as `<base>/<host>/<path>`. Only a loopback
 * base counts; a stray `.env` file can therefore never send keys to another machine. The addresses of the user's own
 * endpoints are read here too; those on this machine stay as they are.
 */
const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '[::1]']

export function outsideAddress(address: string): string {
  const base = process.env.TARVIO_OUTSIDE_BASE
  if (!base || isLoopback(address)) return address
  if (!isLoopback(base)) {
    console.warn(`[outside] TARVIO_OUTSIDE_BASE is ignored: ${base} is not a loopback address`)
    return address
  }
  const place = `${base.replace(/\/+$/, '')}/${address.replace(/^(https?|wss):\/\//, '')}`
  return address.startsWith('wss:') ? place.replace(/^http/, 'ws') : place
}

export function isLoopback(address: string): boolean {
  return URL.canParse(address) && LOOPBACK_HOSTS.includes(new URL(address).hostname)
}
