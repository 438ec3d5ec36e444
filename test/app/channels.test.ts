/*
 * Tests channels from the page down to the disk: messages that outlast a kill, linked files that
 * change outside the app, an agent that answers in a channel and alone, and a message that another
 * program writes into the database. Each test has its own device and app, and works through the
 * bridge, the visible controls or both. `linkFile` goes through a file input, because the bridge
 * refuses a path that was not picked first. Listeners are set up in the page before the change
 * they are to hear.
 */
import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import type { ChannelFileChange } from '../../window-bridge/channel-files.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { chat, startOutside } from '../fakes/outside.ts'
import { expectAccessible } from './accessibility.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

/** Of the page. */
declare const tarvio: TarvioBridge
/**
 * A global of the page that is not emptied between steps, so its length is the total heard since
 * the listener was added.
 */
declare let changes: ChannelFileChange[]

const environment = { TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` }

test('what was said in a channel survives a killed app, threads and reactions included', async (t) => {
  const device = new Device(t)
  device.signIn()
  const app = device.launch([], environment)
  const posted = await (await findWindow(t, '/')).evaluate(async () => {
    const channel = await tarvio.channelsCreate({ name: 'Garden', createdBy: 'user' })
    const question = await tarvio.channelsPostMessage({ channelId: channel.id, body: 'What grows here? 🌷' })
    const reply = await tarvio.channelsPostMessage({
      channelId: channel.id,
      body: 'Tulips',
      parentMessageId: question.id,
    })
    const reaction = await tarvio.channelsAddReaction({ messageId: question.id, emoji: '❤️' })
    // Has the same shape as what is read back after the restart, so one comparison covers content
    // and order: the question comes before the reply, and the thread holds the reply alone.
    return { channels: [channel], messages: [question, reply], thread: [reply], reactions: [reaction] }
  })
  // SIGKILL leaves the app no chance to save on its way out, so whatever is read next was already
  // stored.
  await app.terminate('SIGKILL')

  device.launch([], environment)
  const stored = await (await findWindow(t, '/')).evaluate(async () => {
    const channels = (await tarvio.channelsList()).filter(({ name }) => name === 'Garden')
    const messages = await tarvio.channelsListMessages(channels[0]!.id)
    const thread = await tarvio.channelsListThread(messages[0]!.id)
    return { channels, messages, thread, reactions: await tarvio.channelsListReactions(messages[0]!.id) }
  })
  assert.deepEqual(stored, posted)
})

test('a page hears once of a picked file that another program changes, and not of what it saves itself', async (t) => {
  const device = new Device(t)
  device.signIn()
  device.launch([], environment)
  const page = await findWindow(t, '/')
  const { id } = await page.evaluate(() => tarvio.channelsCreate({ name: 'Garden', createdBy: 'user' }))
  const paths = ['plan.txt', 'seeds.txt'].map((name) => join(device.home, name))
  for (const path of paths) writeFileSync(path, 'Tulips')
  // Tried before the file has been picked. The same path is accepted further down, once `linkFile`
  // has sent it through a file input.
  assert.deepEqual(await page.evaluate(link, [id, paths[0]!] as const), {
    ok: false,
    error: 'Link file path must be selected with the file picker first.',
  })
  // The files are linked one after the other, since `linkFile` finds its input by `body > input`
  // and two at once would get in each other's way.
  const [plan, seeds] = [await linkFile(page, id, paths[0]!), await linkFile(page, id, paths[1]!)]
  await page.evaluate(async (channelId) => {
    Object.assign(globalThis, { changes: [] })
    tarvio.onChannelFilesChanged((change) => changes.push(change))
    await tarvio.channelFilesSubscribe(channelId)
  }, id)

  const changeOutside = async (path: string, count: number) => {
    writeFileSync(path, 'Tulips and asters')
    // Waits for at least `count` changes, not exactly that many, so a surplus one also ends the
    // wait and is then caught when the whole list is compared.
    await page.waitForFunction((expected) => changes.length >= expected, count)
  }
  await changeOutside(paths[0]!, 1)
  const saved = await page.evaluate(([channelId, fileId]) => tarvio.channelFilesWrite(channelId, fileId, 'Asters'), [
    id,
    plan.id,
  ] as const)
  assert.equal(saved.ok, true)
  // Nothing can be awaited for a push that must not come. A change to the other file gives the
  // wait an end, and a push for the app's own save heard by then would spoil the list.
  await changeOutside(paths[1]!, 2)
  const heard = await page.evaluate(() => changes.map(({ fileId, kind, size }) => [fileId, kind, size]))
  // 'Tulips and asters' is 17 bytes long. The saved 'Asters' would have shown up with size 6.
  assert.deepEqual(heard, [
    [plan.id, 'change', 17],
    [seeds.id, 'change', 17],
  ])
})

test('the user talks with an agent in a channel and alone, and both work on one file', async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  // Holds back the answer in the channel until the test has seen that Ada is responding. With an
  // answer at once, that line could be gone before anyone looked.
  const asked = Promise.withResolvers<void>()
  outside.on('POST api.openai.com/v1/chat/completions', async (call, response) => {
    const { messages } = call.body as { messages: { role: string; content: unknown }[] }
    // Goes by the latest user message, because during a tool call the messages after it are no
    // longer the user's, and the same branch must be taken again.
    const prompt = JSON.stringify(messages.findLast(({ role }) => role === 'user')?.content)
    if (prompt.includes('Count the beds')) {
      // The first call gets a request to read the file. The second ends with the tool's result and
      // gets the final text, whatever that result says.
      const isRead = messages.at(-1)?.role === 'tool'
      return chat(isRead ? ['Three beds.'] : [{ name: 'file_read', args: { path: 'beds.txt' } }])(call, response)
    }
    const isFromChannel = prompt.includes('mentioned you')
    return chat([isFromChannel ? 'Twelve roses.' : 'Ready.'], isFromChannel ? { endsAfter: asked.promise } : {})(
      call,
      response,
    )
  })
  const device = new Device(t)
  device.signIn()
  device.launch([], { ...environment, TARVIO_OUTSIDE_BASE: outside.base })
  const page = await findWindow(t, '/')
  const channelId = await page.evaluate(async () => {
    await tarvio.addProviderKey('user-openai', 'sk-test')
    const ada = await tarvio.spawnAgent({ name: 'Ada', role: 'Gardener', tools: ['file_read'] })
    if ('error' in ada) throw new Error(ada.error)
    const [org] = await tarvio.getOrgs()
    const initialMemberAgentIds = [ada.agentId]
    const channel = await tarvio.channelsCreate({
      name: 'Garden',
      createdBy: 'user',
      orgId: org!.id,
      initialMemberAgentIds,
    })
    return channel.id
  })
  const plan = join(device.home, 'plan.txt')
  // The text field works with `\n` alone, while the file has `\r\n`. The save further down must
  // bring the file's own line ends back, so 'Roses\nAsters\n' is stored as 'Roses\r\nAsters\r\n'.
  writeFileSync(plan, 'Roses\r\nTulips\r\n')
  await linkFile(page, channelId, plan)

  const conversations = page.getByRole('navigation', { name: 'Conversations' })
  const messages = page.getByRole('log', { name: 'Messages' })
  const write = async (text: string) => {
    await page.getByRole('textbox', { name: 'Message' }).fill(text)
    await page.keyboard.press('Enter')
  }
  await page.getByRole('button', { name: 'Agent Dashboard' }).click()
  await page.getByRole('navigation', { name: 'Dashboard pages' }).getByRole('button', { name: 'Chat' }).click()
  await conversations.getByRole('button', { name: 'Garden' }).click()
  await write('@Ada How many roses? ')
  await messages.getByText('Ada is responding').waitFor()
  asked.resolve()
  await messages.getByText('Twelve roses.').waitFor()
  await expectAccessible(page)

  await conversations.getByRole('button', { name: 'Ada' }).click()
  // Typed without choosing a field first, so this works only if opening the conversation has put
  // the focus into the message field.
  await page.keyboard.type('Count the beds')
  await page.keyboard.press('Enter')
  await messages.getByRole('button', { name: '2 steps' }).waitFor()
  await messages.getByRole('article', { name: 'Ada' }).getByText('Three beds.').waitFor()

  await conversations.getByRole('button', { name: 'Garden' }).click()
  // After the way to another conversation and back, the answer must appear once. A second copy
  // would mean that it was added again on return.
  assert.equal(await messages.getByText('Twelve roses.').count(), 1)
  await page.getByRole('tab', { name: 'Files' }).click()
  await page.getByRole('button', { name: 'plan.txt' }).click()
  const editor = page.getByRole('textbox', { name: 'plan.txt' })
  await editor.fill('Roses\nAsters\n')
  await page.getByRole('button', { name: 'Save' }).click()
  // The mark goes away when the save is done, so the file is not read too early.
  await page.getByRole('img', { name: 'unsaved changes' }).waitFor({ state: 'hidden' })
  assert.equal(readFileSync(plan, 'utf8'), 'Roses\r\nAsters\r\n')
  // One write from outside may be ignored, so it is repeated until the editor shows its text.
  while ((await editor.inputValue()) !== 'Tulips') {
    await page.waitForTimeout(1_000) // what follows a save at once is taken for its echo
    writeFileSync(plan, 'Tulips')
    await page.waitForTimeout(500)
  }
  await expectAccessible(page)
})

test('the overlay hears of a message that another program has stored', async (t) => {
  const device = new Device(t)
  device.signIn()
  device.launch([], environment)
  const page = await findWindow(t, '/')
  // `void` keeps `evaluate` from waiting for the promise. It stays in the page as `told`, with its
  // listener in place before the row is inserted, and is awaited at the end.
  await page.evaluate(
    'void (globalThis.told = new Promise((resolve) => tarvioDaemon.onExternalChannelUpdate(resolve)))',
  )
  // The row is written over a second connection from the test's process, so no call to the app
  // announces it.
  const db = new DatabaseSync(join(device.home, '.config/Tarvio/profiles/user_1/external-channels.sqlite'))
  db.exec(`INSERT INTO external_channel_message (id, account_id, peer_id, thread_key, direction, received_at)
    VALUES ('1', 'telegram:default', 'ada', 'ada', 'in', 1)`)
  db.close()
  await page.evaluate('told')
})

/**
 * Runs inside the page and takes its two values as one tuple, because `evaluate` passes on a
 * single argument.
 */
const link = ([channelId, path]: readonly [string, string]) => tarvio.channelFilesLinkFile(channelId, path)

/** Picks the file in the page, as the user does. */
async function linkFile(page: Page, channelId: string, path: string) {
  // Put first in the body for the selector below to find, and removed afterwards so that the next
  // call meets only its own input.
  await page.evaluate(`document.body.prepend(Object.assign(document.createElement('input'), { type: 'file' }))`)
  const devtools = await page.context().newCDPSession(page)
  const { result } = await devtools.send('Runtime.evaluate', { expression: `document.querySelector('body > input')` })
  await devtools.send('DOM.setFileInputFiles', { objectId: result.objectId!, files: [path] })
  await devtools.detach()
  // The path comes from the page's file object and not from the `path` argument, so the link is
  // made with what picking yields.
  const picked: string = await page.evaluate(`tarvioFiles.pathOf(document.querySelector('body > input').files[0])`)
  await page.evaluate(`document.querySelector('body > input').remove()`)
  const linked = await page.evaluate(([id, file]) => tarvio.channelFilesLinkFile(id, file), [
    channelId,
    picked,
  ] as const)
  // Also narrows the type, so that `file` can be read from the result.
  assert.ok(linked.ok)
  return linked.file
}
