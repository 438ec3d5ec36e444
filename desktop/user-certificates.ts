import { readFileSync } from 'node:fs'

/** Each of them is read by other programs: Node's, those that use OpenSSL, Python's, and curl. */
const FILES = ['NODE_EXTRA_CA_CERTS', 'SSL_CERT_FILE', 'REQUESTS_CA_BUNDLE', 'CURL_CA_BUNDLE']

/** Many a company reads what crosses its network, with a certificate of its own that its users name only for the terminal. */
export function takeCertificatesOf(terminal: NodeJS.ProcessEnv, environment: NodeJS.ProcessEnv) {
  const isKnown = Boolean(environment.NODE_EXTRA_CA_CERTS)
  for (const name of FILES) if (terminal[name] && !environment[name]) environment[name] = terminal[name]
  if (!isKnown) trustCertificatesOf(environment) // Node reads the variable only at its start
}

/** For this thread. */
export function trustCertificatesOf({ NODE_EXTRA_CA_CERTS: path }: NodeJS.ProcessEnv) {
  if (!path) return
  const tls = process.getBuiltinModule('node:tls')
  try {
    tls.setDefaultCACertificates([...tls.getCACertificates('default'), readFileSync(path, 'utf8')])
  } catch {
    console.warn(`[desktop] the certificates in ${path} cannot be used`)
  }
}
