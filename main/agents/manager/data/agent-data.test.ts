import assert from 'node:assert/strict'
import { appendFileSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import sharp from 'sharp'
import { splitAttachmentMarkers } from '../../../../window-bridge/attachment-markers.ts'
import { createTestManager } from '../manager-fixture.ts'
import { AgentSprites } from './agent-sprites.ts'
import { appendApprovalLog } from './approvals-log.ts'

test('what an agent has said, noted and planned can be read, and nothing beside it', async (t) => {
  const office = createTestManager(t, () => ({}))
  office.store({ id: 'ann' }, { 'playbook.json': [{ id: 1 }] })
  const marker = '[tarvio-attach: /a/b.pdf ]'
  const lines = [
    { role: 'user', content: marker },
    {
      role: 'assistant',
      content: `Here\n\n${marker}\n\nit is`,
      narrationContent: marker,
      blocks: [{ type: 'text', text: marker }],
    },
  ]
  writeFileSync(
    office.locate('ann', 'transcript.jsonl'),
    `${lines.map((line) => JSON.stringify(line)).join('\nnoise\n')}\n{"ro`,
  )
  const note = '---\nname: Roses\ndescription: Where they grow\ntype: project\n---\nBehind the house'
  mkdirSync(office.locate('ann', 'memory'))
  writeFileSync(office.locate('ann', 'memory', 'roses.md'), note)
  writeFileSync(office.locate('ann', 'memory', '.secret'), 'no')
  symlinkSync(office.locate('ann', 'config.json'), office.locate('ann', 'memory', 'link.md'))
  const { manager } = office
  await manager.loadAll()
  const { data } = manager

  assert.deepEqual(await data.getTranscript('ann'), [
    lines[0],
    { role: 'assistant', content: 'Here\n\nit is', blocks: [{ type: 'text', text: '' }] },
  ])
  assert.deepEqual(await data.getTranscript('../ann'), [])
  assert.deepEqual(await data.getTranscript('bob', { displayMode: 'chat' }), [])
  assert.partialDeepStrictEqual(data.getMemoryTopics('ann'), [{ filename: 'roses.md', name: 'Roses' }])
  assert.equal(data.getMemoryFile('ann', 'roses.md'), note)
  for (const name of ['', '.secret', '../config.json', 'link.md', 'none.md'])
    assert.equal(data.getMemoryFile('ann', name), null)
  assert.deepEqual([data.getAgentLearning('ann'), data.getPlans('ann'), data.getPlaybook('ann')], [[], [], ''])
  assert.deepEqual(
    [data.clearAgentLearning('ann'), data.clearAgentLearning('bob')],
    [{ success: true }, { success: false }],
  )
  data.removeTrigger('ann', 'none')
  assert.throws(() => data.removeTrigger('bob', 'none'), { message: 'Agent "bob" not found' })
})

test('of a transcript that is read again and again, what fits comes once and in order', async (t) => {
  const office = createTestManager(t, () => ({}))
  office.store({ id: 'ann' })
  const path = office.locate('ann', 'transcript.jsonl')
  const line = (content: string, displayMode = 'chat') => `${JSON.stringify({ role: 'user', content, displayMode })}\n`
  const { data } = office.manager
  const read = async (from?: number) =>
    (await data.getTranscript('ann', { displayMode: 'chat', ...(from && { from }) })).map(({ content }) => content)

  writeFileSync(path, line('1') + line('"chat"', 'hidden') + line('2') + line('drei 😀').slice(0, -8))
  assert.deepEqual(await read(), ['1', '2'])
  appendFileSync(path, line('drei 😀').slice(-8) + line('4'))
  assert.deepEqual(await Promise.all([read(), read(2)]), [
    ['1', '2', 'drei 😀', '4'],
    ['drei 😀', '4'],
  ])
  writeFileSync(path, line('anew'))
  assert.deepEqual(await read(), ['anew'])
})

test('markers are found in any text, and a broken one stays as it is', () => {
  const text = `[tarvio-attach:${' '.repeat(100_000)}`.repeat(20)
  assert.deepEqual(splitAttachmentMarkers(`a[tarvio-attach: x ]b${text}`), { text: `ab${text}`, references: ['x'] })
})

test('new agents get the figures that the fewest have, with a picture from the sheet where there is no other', async (t) => {
  const { account, logged } = createTestManager(t, () => ({}))
  const pictures = join(account.folder, 'packages/roomlet/assets/processed')
  mkdirSync(pictures, { recursive: true })
  for (const name of ['amy_walk.png', 'bo_walk.png', 'bo_profile.png']) writeFileSync(join(pictures, name), name)
  const sheet = sharp({ create: { width: 64, height: 256, channels: 3, background: 'red' } })
  await sheet.png().toFile(join(pictures, 'amy_actions.png'))
  const agentsFolder = { path: join(account.folder, 'agents') }
  const sprites = new AgentSprites({
    locateAgentsFolder: () => agentsFolder.path,
    appFolder: account.folder,
    homeFolder: '/nowhere',
    log: (line) => void logged.push(line),
  })
  for (const id of ['__proto__', 'b', 'c', 'd']) sprites.assignSprite(id)
  assert.deepEqual(Object.values(sprites.getSpriteMap()).sort(), ['amy', 'amy', 'bo', 'bo'])
  assert.equal(sprites.getAgentSprite('constructor'), null)
  assert.equal(await sprites.getSpriteProfile('../b/o'), `data:image/png;base64,${btoa('bo_profile.png')}`)
  const picture = await sprites.getSpriteProfile('amy')
  assert.partialDeepStrictEqual(await sharp(Buffer.from(picture!.split(',')[1]!, 'base64')).metadata(), {
    width: 64,
    height: 64,
  })
  assert.equal(await sprites.getSpriteProfile('none'), null)

  agentsFolder.path = join(pictures, 'bo_walk.png')
  sprites.assignSprite('e')
  assert.throws(() => sprites.setAgentSprite('e', 'bo'), { code: 'EEXIST' })
})

test('each answer of the user to an agent is noted', (t) => {
  const { account } = createTestManager(t, () => ({}))
  const path = join(account.folder, 'logs', 'approvals.jsonl')
  const answer = {
    approvalId: 'a1',
    agentId: 'ann',
    agentName: 'Ann',
    toolName: 'pay',
    approved: false,
    timestamp: 1_000,
  }
  appendApprovalLog(path, answer, 5_000)
  assert.partialDeepStrictEqual(JSON.parse(readFileSync(path, 'utf8')), {
    requestId: 'a1',
    approved: false,
    responseTimeMs: 4_000,
  })
})
