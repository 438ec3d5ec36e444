import type { Agent } from 'node:http'
import { unescape as decode } from 'node:querystring'
import { isDeepStrictEqual } from 'node:util'

/** Imported, this module would first load all that Node has for the web: 20 ms of every start. */
const http = process.getBuiltinModule('node:http')

const OWN_COMPUTER = 'localhost,127.0.0.1,::1,[::1]'
const PROXIES = ['http_proxy', 'https_proxy', 'HTTP_PROXY', 'HTTPS_PROXY']
const EXCEPTIONS = ['no_proxy', 'NO_PROXY']
/** As an exception, it switches the proxy off, but only where it stands alone. */
const EVERYWHERE = '*'
const OPEN_PROXY = /^https?:\/\/[^@]+$/

/**
 * Sends all requests of this thread through the proxy that the user's environment names, if any. Those to this computer stay
 * here, also from the programs that get the environment: a proxy would look for the servers on a computer of its own.
 */
export function goThroughProxy(environment: NodeJS.ProcessEnv) {
  keepOwnComputerHere(environment)
  try {
    http.setGlobalProxyFromEnv(environment)
  } catch {
    // The address may hold a password.
    console.warn('[desktop] the proxy named in the environment is ignored: only http and https proxies can be used')
  }
}

function keepOwnComputerHere(environment: NodeJS.ProcessEnv) {
  if (!PROXIES.some((name) => environment[name])) return
  const exceptions = environment.no_proxy || environment.NO_PROXY || ''
  const isComplete = exceptions === EVERYWHERE || exceptions.includes(OWN_COMPUTER)
  const all = isComplete ? exceptions : [exceptions, OWN_COMPUTER].filter(Boolean).join()
  environment.no_proxy = environment.NO_PROXY = all
}

/** Many set their proxy only for the terminal. One that the app has been started with stays. */
export function takeProxyOf(terminal: NodeJS.ProcessEnv, environment: NodeJS.ProcessEnv) {
  if (PROXIES.some((name) => environment[name])) return
  for (const name of [...PROXIES, ...EXCEPTIONS]) if (terminal[name]) environment[name] = terminal[name]
  goThroughProxy(environment)
}

/** Whether the user has said which way programs are to take. */
export function namesWayToWeb(environment: NodeJS.ProcessEnv): boolean {
  return [...PROXIES, ...EXCEPTIONS].some((name) => environment[name])
}

/** One may be written with a password, and the other without. */
export function isSameProxy(one: NodeJS.ProcessEnv, other: NodeJS.ProcessEnv): boolean {
  const [host, otherHost] = [one, other].map(
    (environment) => URL.parse(Object.values(pick(environment, PROXIES))[0] ?? '')?.host,
  )
  return host !== undefined && host === otherHost
}

/** With its password: only for a program that this one trusts as itself. */
export function readProxy(environment: NodeJS.ProcessEnv): Record<string, string> {
  return pick(environment, [...PROXIES, ...EXCEPTIONS])
}

/** The one before no longer counts. Answers whether it was another one. */
export function changeProxyTo(proxy: NodeJS.ProcessEnv, environment: NodeJS.ProcessEnv): boolean {
  const next = readProxy(proxy)
  keepOwnComputerHere(next)
  if (isDeepStrictEqual(next, readProxy(environment))) return false
  const earlier = PROXIES.find((name) => environment[name])
  // Without a new one, Node would keep it.
  if (earlier) goThroughProxy({ [earlier]: environment[earlier], no_proxy: EVERYWHERE })
  for (const name of [...PROXIES, ...EXCEPTIONS]) delete environment[name]
  takeProxyOf(next, environment)
  return true
}

/** For the browsers, which leave it out when they read the environment. */
export function loginOfProxy(origin: string, environment: NodeJS.ProcessEnv) {
  const proxies = PROXIES.map((name) => URL.parse(environment[name] ?? ''))
  const proxy = proxies.find((each) => each?.username && each.origin === origin)
  return proxy && { username: decode(proxy.username), password: decode(proxy.password) }
}

/** Web sockets take the same way only with this. */
export function webSocketAgent(address: string): Agent {
  return address.startsWith('wss:') ? process.getBuiltinModule('node:https').globalAgent : http.globalAgent
}

/**
 * What a program of Node needs to reach the web from many a company. Its environment may stand in files and command lines, so
 * proxies with a password are left out; with those of other kinds Node would not start.
 */
export function readWayToWeb(environment: NodeJS.ProcessEnv): Record<string, string> {
  const proxies = pick(environment, PROXIES)
  const isOpen = Object.values(proxies).every((address) => OPEN_PROXY.test(address))
  return { ...(isOpen && proxies), ...pick(environment, [...EXCEPTIONS, 'NODE_EXTRA_CA_CERTS']) }
}

function pick(environment: NodeJS.ProcessEnv, names: string[]): Record<string, string> {
  return Object.fromEntries(names.flatMap((name) => (environment[name] ? [[name, environment[name]]] : [])))
}
