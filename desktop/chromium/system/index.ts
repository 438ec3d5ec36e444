export { SingleInstance } from './single-instance.ts'
export { createSystemHost } from './system-host.ts'
export { claimUrlScheme } from './url-scheme.ts'
