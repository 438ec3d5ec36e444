import { spawn } from 'node:child_process'
import { setUp } from './setup.ts'

await setUp()
console.log('Starting Tarvio…')
const app = spawn(process.execPath, ['--use-system-ca', 'main/index.js', ...process.argv.slice(2)], {
  stdio: 'inherit',
})
process.on('SIGINT', () => {})
process.on('SIGTERM', () => app.kill('SIGTERM'))
app.on('exit', (code) => process.exit(code ?? 1))
