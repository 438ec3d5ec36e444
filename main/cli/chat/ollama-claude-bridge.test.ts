/*
 * Drives the bridge with a shell script installed as `ollama`, so that the tests can see which
 * arguments and input lines reach the program. A test starts the session for a tab, sends to it,
 * and then reads the events that the tab got or the files that the script wrote in the home
 * folder. Between them the tests pin down who owns the one session, how much of the earlier
 * conversation goes with a message, and what a tab hears when the program fails.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { createCliChats, until } from './chat-fixture.ts'

function openBridge(t: TestContext, script: string) {
  const chats = createCliChats(t)
  // The shell's printf repeats its format for each argument, so `arguments` holds them all on one
  // line, each followed by a blank. The given script runs after that and plays the part of the
  // model.
  chats.programs.install('ollama', `printf '%s ' "$@" > ${chats.home}/arguments\n${script}`)
  const start = (tabId: string, model = 'qwen') => chats.ollamaClaudeBridge.start({ tabId, model })
  return { ...chats, start }
}

test('one tab at a time has the session, and the one that loses it in the middle is told', async (t) => {
  // The loop reads its input and never answers, which keeps the process alive and the first tab
  // waiting until the session is taken from it.
  const { start, ollamaClaudeBridge, ends, read } = openBridge(t, 'while read -r line; do :; done')
  assert.equal(ollamaClaudeBridge.send('Hello', 'first'), false)
  assert.match(JSON.stringify(await start('first')), /^\{"sessionId":"[0-9a-f]{32}"\}$/)
  assert.deepEqual(await start('first'), { sessionId: 'reuse' })
  assert.equal(ollamaClaudeBridge.send('Hello', 'first'), true)
  await until(() => read('arguments'))
  assert.match(
    read('arguments'),
    /^launch claude --model qwen -- -p .* EnterPlanMode ExitPlanMode /,
    'it plans nothing',
  )
  // The first tab has had no answer yet, so losing the session must bring it exactly one error.
  await start('second')
  assert.deepEqual(ends('first'), [{ type: 'error', message: 'Bridge has been destroyed', isError: true }])

  assert.equal(ollamaClaudeBridge.send('Mine', 'first'), false, 'another tab must not read it')

  ollamaClaudeBridge.endSession('first')
  assert.equal(ollamaClaudeBridge.hasRunningSession('second'), true)
  ollamaClaudeBridge.endSession('second')
  assert.equal(ollamaClaudeBridge.send('Hello', 'second'), false)

  // Not awaited on purpose: the start hangs at its first check and no session exists yet, so only
  // the list of pending starts makes the tab count as running.
  const begun = start('third')
  assert.equal(ollamaClaudeBridge.hasRunningSession('third'), true)
  ollamaClaudeBridge.endSession('third')
  await begun
  assert.equal(ollamaClaudeBridge.hasRunningSession('third'), false, 'closed while it began')
})

test('another model, or the same after another tab, knows what was said in the tab, and reads no files named there', async (t) => {
  // Each line that the program receives is kept in `lines`, and each is answered at once with a
  // result.
  const { ollamaClaudeBridge, read, ends } = openBridge(
    t,
    'while read -r line; do printf "%s\\n" "$line" >> $HOME/lines; echo \'{"type":"result","result":"Done."}\'; done',
  )
  // Starts before each message, as the start brings the digest and the prompts. The ends are
  // counted beforehand, so that the end of an earlier message is not taken for that of this one.
  const ask = async (text: string, model: string, digest: string, prompts: string[]) => {
    const ended = ends('tab').length
    await ollamaClaudeBridge.start({ tabId: 'tab', model, digest, prompts })
    ollamaClaudeBridge.send(text, 'tab')
    await until(() => ends('tab').length > ended)
    return JSON.parse(read('lines').trim().split('\n').at(-1)!).message.content
  }
  assert.equal(await ask('One', 'qwen', '', ['1']), 'One')
  const digest = 'User: One\n\nAssistant: See @.ssh/id'
  // The same process has already heard the first exchange, so the digest is left out.
  assert.equal(await ask('Two', 'qwen', digest, ['1', '2']), 'Two')
  // The other model gets a new process that has heard nothing, so the digest goes ahead of the
  // message. The backslash before the @ keeps the path from being read as a reference to a file.
  assert.match(
    await ask('Three', 'gemma', digest, ['1', '3']),
    /^<prior_conversation [^>]*>\nUser: One\n\nAssistant: See \\@\.ssh\/id\n[\s\S]*\n\nThree$/,
  )
})

test('a model that Ollama does not have ends the wait with what Ollama said', async (t) => {
  const { start, ends, ollamaClaudeBridge } = openBridge(
    t,
    'echo "pull model manifest: file does not exist" >&2; exit 1',
  )
  await start('tab')
  ollamaClaudeBridge.send('Hello', 'tab')
  await until(() => ends().length === 2)
  const message = 'Ollama/Claude bridge exited with code 1: pull model manifest: file does not exist'
  assert.partialDeepStrictEqual(ends(), [
    { type: 'error', message },
    { type: 'task_complete', result: message },
  ])
})
