import assert from 'node:assert/strict'
import { test } from 'node:test'
import { gunzipSync } from 'node:zlib'
import type { AgentActivityEvent } from '../../window-bridge/agent-activity.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { type Answer, chat, startOutside } from '../fakes/outside.ts'
import { strict } from '../fakes/strict-history.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge
declare const told: AgentActivityEvent[]

type ModelRequest = { stream?: boolean; messages: { role: string; content: string }[] }

const MODEL = 'POST api.openai.com/v1/chat/completions'
const FACT = 'Roses cost 7 euros'
const call = (name: string, args: object) => chat([{ name, args }])

test('an agent remembers over restarts and forgets for good, keeps its schedule, asks for help and talks in a channel', async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  outside.on('GET flowers.example/prices', (_call, response) => void response.end(`Today: ${FACT}.`))
  const requests: ModelRequest[] = []
  const answers: Answer[] = []
  outside.on(
    MODEL,
    strict((request, response) => {
      const body = request.body as ModelRequest
      if (!body.stream) return chat([''])(request, response)
      requests.push(body)
      return (answers.shift() ?? chat(['Done.']))(request, response)
    }),
  )
  const device = new Device(t)
  device.signIn()
  const environment = { TARVIO_OUTSIDE_BASE: outside.base, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` }
  let app = device.launch([], environment)
  let page = await findWindow(t, '/')
  const restart = async () => {
    await app.terminate()
    app = device.launch([], environment)
    page = await findWindow(t, '/')
  }
  await page.evaluate(() => tarvio.addProviderKey('user-openai', 'sk-test'))
  const agentId = await page.evaluate(async () => {
    const made = await tarvio.spawnAgent({ name: 'Ann', role: 'Gardener', tools: ['network_fetch'] })
    if ('error' in made) throw new Error(made.error)
    return made.agentId
  })
  /** The user writes to the agent. Answers what the last tool has told the model. */
  const ask = async (text: string, ...steps: Answer[]) => {
    answers.push(...steps)
    await page.evaluate(([id, words]) => tarvio.messageAgent(id, words), [agentId, text] as const)
    return requests.at(-1)!.messages.findLast(({ role }) => role === 'tool')?.content
  }
  const isOnMap = async () => {
    const graph = gunzipSync(Buffer.from(await page.evaluate(() => tarvio.memoryGraph()), 'base64')).toString()
    return graph.includes('roses-cost-7-euros')
  }

  const url = `${outside.base}/flowers.example/prices`
  await ask('Hello') // its first run has ended then
  await ask(
    `Remember that ${FACT}, says their page`,
    call('network_fetch', { url }),
    call('remember', { content: FACT }),
  )
  assert.equal(await isOnMap(), true)
  await restart()
  assert.match((await ask('What do you know?', call('recall', { query: 'roses cost' })))!, new RegExp(FACT))
  assert.match((await ask('Forget it', call('forget', { memoryId: 'roses-cost-7-euros.md' })))!, /deleted/)
  await restart()
  await ask('What do you know?')
  assert.doesNotMatch(JSON.stringify(requests.at(-1)), new RegExp(FACT))
  assert.equal(await isOnMap(), false)

  const [daily, hourly] = ['0 9 * * *', '0 * * * *']
  for (const schedule of [daily, hourly]) await ask('More often', call('manage_cron', { action: 'create', schedule }))
  const schedules = await ask('How often?', call('manage_cron', { action: 'list' }))
  const id = /\[(cron-\d+)\] enabled — 0 \* /.exec(schedules!)![1]
  await ask('Less often', call('manage_cron', { action: 'delete', id }))
  assert.equal((await page.evaluate(() => tarvio.listAgents()))[0]!.schedule, daily)

  await restart()
  answers.push(call('request_help', { message: 'Which roses?' }))
  await page.evaluate((agent) => tarvio.executeAgent(agent, 'Cut the roses'), agentId)
  await page.evaluate(() => {
    Object.assign(globalThis, { told: [] })
    tarvio.onAgentActivity((event) => void told.push(event))
    return tarvio.listAgents()
  })
  await page.waitForFunction(() => told.some((event) => event.type === 'inbox' && event.content === 'Which roses?'))

  const channelId = await page.evaluate(async (agent) => {
    const channel = await tarvio.channelsCreate({ name: 'Beds', createdBy: 'user', orgId: 'default-org' })
    await tarvio.channelsAddMember(channel.id, agent, 'user')
    return channel.id
  }, agentId)
  answers.push(call('post_to_channel', { channelId, body: 'Three tulips.' }))
  await page.evaluate(
    (channel) => tarvio.channelsPostMessage({ channelId: channel, body: '@Ann how many tulips are there?' }),
    channelId,
  )
  const listBodies = () =>
    page.evaluate(async (channel) => (await tarvio.channelsListMessages(channel)).map(({ body }) => body), channelId)
  while ((await listBodies()).length < 2) await page.waitForTimeout(50)
  assert.deepEqual(await listBodies(), ['@Ann how many tulips are there?', 'Three tulips.'])
})
