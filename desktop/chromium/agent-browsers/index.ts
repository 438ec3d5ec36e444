export { AgentBrowsers } from './agent-browsers.ts'
