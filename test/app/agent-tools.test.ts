import assert from 'node:assert/strict'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { isProcessRunning } from '../../main/programs/is-process-running.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { type Answer, chat } from '../fakes/outside.ts'
import { strict } from '../fakes/strict-history.ts'
import { openApp } from './open-app.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const MODEL = 'POST api.openai.com/v1/chat/completions'

test('an agent works with its tools, the user decides on what could do harm, and nothing outlives the app', async (t) => {
  const { app, device, outside, page } = await openApp(t)

  const answers: Answer[] = []
  const done = chat(['Done.'])
  const answerModel = strict((call, response) => {
    const isOfRun = (call.body as { stream?: boolean }).stream
    return (isOfRun ? (answers.shift() ?? done) : done)(call, response)
  })
  outside.on(MODEL, answerModel)
  outside.on('GET garden', (_call, response) => void response.end('<p>12 roses</p>'))
  const results = () => {
    const bodies = outside.calls.flatMap(({ route, body }) => (route === MODEL ? [body] : []))
    const { messages } = bodies.findLast((body) => (body as { stream?: boolean }).stream) as {
      messages: { role: string; content: string }[]
    }
    return messages.flatMap(({ role, content }) => (role === 'tool' ? [content] : []))
  }

  const agentId = await page.evaluate(async () => {
    const made = await tarvio.spawnAgent({ name: 'Ann', role: 'Counts flowers', tools: ['execute_command'] })
    if ('error' in made) throw new Error(made.error)
    return made.agentId
  })
  const ask = (text: string) => page.evaluate(([id, task]) => tarvio.messageAgent(id!, task!), [agentId, text])
  const workspace = join(device.home, '.tarvio/users/user_1/agents', agentId, 'workspace')

  const tool = { name: 'double', description: 'Doubles', params: '{}', code: 'return String(args.count * 2)' }
  answers.push(
    chat([{ name: 'browse_web', args: { action: 'open', url: `${outside.base}/garden` } }]),
    chat([{ name: 'browse_web', args: { action: 'extract_text' } }]),
    chat([{ name: 'create_tool', args: tool }]),
    chat([{ name: 'double', args: { count: 12 } }]),
    chat([{ name: 'execute_code', args: { code: 'for (;;);', timeout: 300 } }]),
  )
  await ask('Count the roses twice')
  const [opened, read, ...others] = results()
  assert.match(opened!, /\nNavigated to: .*\/garden\)$/)
  assert.match(read!, /"text":"12 roses"/)
  assert.deepEqual(others, [
    'Tool "double" created at tools/double.js and available now.',
    '24',
    'Error: Code execution timed out',
  ])

  writeFileSync(join(workspace, 'roses.txt'), '24')
  const remove = { name: 'execute_command', args: { command: 'rm roses.txt' } }
  answers.push(chat([remove]))
  const denied = ask('Remove them')
  await page.getByRole('button', { name: 'Deny' }).click()
  await denied
  assert.equal(results().at(-1), 'Error: Command denied by user.')
  answers.push(chat([remove]))
  const stopped = ask('Remove them all the same')
  await page.getByRole('button', { name: 'Approve' }).waitFor()
  await page.evaluate((id) => tarvio.stopAgent(id), agentId)
  await stopped
  await page.getByRole('button', { name: 'Approve' }).waitFor({ state: 'hidden' })
  assert.ok(existsSync(join(workspace, 'roses.txt')))

  const endless = `module.exports = () => { require('fs').writeFileSync('pid', String(process.pid)); for (;;); }`
  writeFileSync(join(workspace, 'tools/endless.js'), endless)
  answers.push(chat([{ name: 'endless', args: {} }]))
  page.evaluate((id) => tarvio.executeAgent(id, 'Go on for ever'), agentId).catch(() => {}) // the page goes with the app
  const pidFile = join(workspace, 'pid')
  while (!existsSync(pidFile) || !readFileSync(pidFile, 'utf8')) await page.waitForTimeout(50)
  await app.terminate()
  const pid = Number(readFileSync(pidFile, 'utf8'))
  while (isProcessRunning(pid)) await new Promise((resolve) => setTimeout(resolve, 50))
})
