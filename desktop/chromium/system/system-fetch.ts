import http from 'node:http'
import tls from 'node:tls'

const OWN_COMPUTER = 'localhost,127.0.0.1,::1,[::1]'

/** Sends all requests of this process through the user's proxy; those of the answered function also trust the system's certificates. */
export function createSystemFetch(): typeof fetch {
  goThroughProxy(process.env)
  let certificatesLoaded = false
  return (input, init) => {
    if (!certificatesLoaded) trustSystemCertificates() // takes too long for the start of the app
    certificatesLoaded = true
    return fetch(input, init)
  }
}

function goThroughProxy(environment: NodeJS.ProcessEnv) {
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

function trustSystemCertificates() {
  const trusted = [...tls.getCACertificates('default'), ...tls.getCACertificates('system')]
  tls.setDefaultCACertificates([...new Set(trusted)])
}
