export { createSystemHost } from './system-host.ts'
