import type { Agent } from 'node:http'

/** Imported, this module would first load all that Node has for the web: 20 ms of every start. */
const http = process.getBuiltinModule('node:http')

const OWN_COMPUTER = 'localhost,127.0.0.1,::1,[::1]'

/** Sends all requests of this thread through the proxy that the user's environment names, if any. */
export function goThroughProxy(environment: NodeJS.ProcessEnv) {
  const exceptions = environment.no_proxy || environment.NO_PROXY
  try {
    http.setGlobalProxyFromEnv({
      ...environment,
      no_proxy: exceptions ? `${exceptions},${OWN_COMPUTER}` : OWN_COMPUTER,
    })
  } catch {
    // The address may hold a password.
    console.warn('[desktop] the proxy named in the environment is ignored: only http and https proxies can be used')
  }
}

/** Web sockets take the same way only with this. */
export function webSocketAgent(address: string): Agent {
  return address.startsWith('wss:') ? process.getBuiltinModule('node:https').globalAgent : http.globalAgent
}
