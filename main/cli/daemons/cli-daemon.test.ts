/*
 * Runs the daemons and the dispatcher against small shell scripts that stand in for the real CLIs
 * and print their JSON lines. The scripts write to files in the test's home folder what was said,
 * which processes began and whether one hangs, and the tests read these files to see what
 * happened. Most words a script returns come from such a file, so an answer also shows which
 * conversation it belongs to. Markers in a message, such as HANG or FAIL, choose how a script
 * behaves.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import { DEFAULT_EXTERNAL_CONTEXT } from '../../engine/index.ts'
import { createCliChats, until } from '../chat/chat-fixture.ts'
import type { CliDaemon, DaemonMessage } from './cli-daemon.ts'

/** Scripts that answer with all that was said in their conversation, which they keep in a file. */
function openDaemons(t: TestContext) {
  const chats = createCliChats(t)
  const { home, programs } = chats
  // Shared start of both scripts. It takes the id from the argument after `--resume` or `resume`;
  // an id without a file fails as a lost conversation, before the process is counted. Without an
  // id it makes one from the number of files, so the first is c0 and the second c1. `keep` stores
  // only the words that begin with 'word', so text that is added around a message doesn't matter.
  const conversation = `
    id=$(printf '%s\\n' "$@" | sed -n '/^-*resume$/{n;p;}')
    if [ -n "$id" ] && [ ! -f ${home}/$id.said ]; then
      error="No conversation found with session ID: $id"
      echo "$error" >&2; [ "$1" = exec ] || echo "{\\"type\\":\\"result\\",\\"is_error\\":true,\\"errors\\":[\\"$error\\"]}"
      exit 1
    fi
    [ -n "$id" ] || id=c$(ls ${home}/*.said 2>/dev/null | wc -l | tr -d ' ')
    touch ${home}/$id.said; echo $$ >> ${home}/processes
    keep() { printf '%s ' "$(printf %s "$1" | grep -o 'word[A-Z]*' | tr '\\n' ' ')" >> ${home}/$id.said; }`
  // Reads line after line, as Claude Code stays up between messages. BEGIN reports one background
  // task, and any later line without it reports none. HANG gives no answer at all, and FAIL and
  // FULL end in an error.
  programs.install(
    'claude',
    `${conversation}
     while read -r line; do
       keep "$line"
       tasks=; case "$line" in *BEGIN*) tasks='{}';; esac
       echo "{\\"type\\":\\"system\\",\\"subtype\\":\\"background_tasks_changed\\",\\"tasks\\":[$tasks]}"
       case "$line" in *HANG*) echo > ${home}/hangs;; *FAIL*)
         echo '{"type":"system","subtype":"init"}'; echo '{"type":"result","is_error":true,"result":"Thread not found"}';;
       *FULL*) echo "{\\"type\\":\\"result\\",\\"is_error\\":true,\\"result\\":\\"Prompt is too long\\",\\"session_id\\":\\"$id\\"}";;
       *)
         echo "{\\"type\\":\\"assistant\\",\\"message\\":{\\"content\\":[{\\"type\\":\\"text\\",\\"text\\":\\"$(cat ${home}/$id.said)\\"}]}}"
         echo "{\\"type\\":\\"result\\",\\"session_id\\":\\"$id\\"}"
       esac
     done`,
  )
  // Takes its whole input at once, answers and ends, so each message needs a process of its own.
  // On HANG it sleeps for longer than the test waits before it stops it.
  programs.install(
    'codex',
    `${conversation}
     line=$(cat); keep "$line"
     echo "{\\"type\\":\\"thread.started\\",\\"thread_id\\":\\"$id\\"}"
     case "$line" in *HANG*) echo > ${home}/hangs; sleep 20 >/dev/null 2>&1;; esac
     echo "{\\"type\\":\\"item.completed\\",\\"item\\":{\\"type\\":\\"agent_message\\",\\"text\\":\\"$(cat ${home}/$id.said)\\"}}"
     echo '{"type":"turn.completed"}'`,
  )
  return chats
}

/**
 * Sends one message and reads the answer to its end. It returns the marked words of the text and
 * the type of the last event, so the daemon must yield at least one event.
 */
async function ask(daemon: CliDaemon, threadKey: string, text: string, more: Partial<DaemonMessage> = {}) {
  const events: NormalizedEvent[] = []
  for await (const event of daemon.send({ text, threadKey, ...more })) events.push(event)
  const words = events.map((event) => (event.type === 'text_chunk' ? event.text : '')).join('')
  return { words: words.match(/word[A-Z]*/g) ?? [], end: events.at(-1)!.type }
}

for (const name of ['claudeDaemon', 'codexDaemon'] as const) {
  test(`${name} answers each thread from its own conversation, one after the other`, async (t) => {
    const { [name]: daemon, read, home, programs } = openDaemons(t)
    // All four are sent at once, so the daemon itself has to keep them in order and their threads
    // apart.
    const answers = await Promise.all([
      ask(daemon, 'telegram', 'wordA'),
      ask(daemon, 'slack', 'wordB'),
      ask(daemon, 'telegram', 'wordC'),
      ask(daemon, 'telegram', 'wordD'),
    ])
    assert.deepEqual(
      answers.map(({ words }) => words),
      [['wordA'], ['wordB'], ['wordA', 'wordC'], ['wordA', 'wordC', 'wordD']],
    )
    const processes = read('processes').trim().split('\n').length
    // Claude Code starts for A, again for B because the thread changes, and again for C; D follows
    // in the same thread and reuses that process, which makes three. Codex starts once for each of
    // the four messages.
    assert.equal(processes, name === 'claudeDaemon' ? 3 : 4, 'Claude Code stays up for its thread')
    // With the files gone, the next `resume` fails as it would for a lost conversation, and the
    // answer must come from a new one that holds only wordE.
    await programs.run('/bin/sh', ['-c', `rm ${home}/*.said`], 5_000)
    assert.deepEqual((await ask(daemon, 'slack', 'wordE')).words, ['wordE'], 'a conversation that is gone begins anew')
  })

  test(`${name} stops for one thread, or for all when the account leaves`, async (t) => {
    const { [name]: daemon, read, home, programs } = openDaemons(t)
    const stalled = ask(daemon, 'telegram', 'HANG', { externalContext: DEFAULT_EXTERNAL_CONTEXT })
    const waiting = ask(daemon, 'slack', 'wordB')
    // Waits until the script has the message. A stop before that would only test a message that
    // hasn't reached the program.
    await until(() => read('hangs'))
    assert.match(read('ada/external-bridge-context.json'), /"threadKey":"main-chat"/)
    const unwanted = ask(daemon, 'whatsapp', 'wordX', { externalContext: DEFAULT_EXTERNAL_CONTEXT })
    // This message is still in the queue. It has to end without a turn, and without clearing the
    // context file that the message at work uses.
    daemon.stop('whatsapp')
    assert.equal((await unwanted).end, 'session_dead')
    assert.match(read('ada/external-bridge-context.json'), /"threadKey":"main-chat"/, 'it belongs to the one at work')
    // Ends the message at work, which lets the one from slack have its turn. After both, nothing
    // of the context may be left in the file.
    daemon.stop('telegram')
    assert.deepEqual([(await stalled).end, (await waiting).words], ['session_dead', ['wordB']])
    assert.equal(read('ada/external-bridge-context.json'), '')

    // Without this the next wait would find the old file and go on before the second HANG has
    // arrived.
    await programs.run('/bin/rm', [`${home}/hangs`], 5_000)
    const all = Promise.all([ask(daemon, 'telegram', 'HANG'), ask(daemon, 'slack', 'wordC')])
    await until(() => read('hangs'))
    // Without a thread it ends both the message at work and the one behind it.
    daemon.stop()
    assert.deepEqual(
      (await all).map(({ end }) => end),
      ['session_dead', 'session_dead'],
    )
  })
}

test('a service that the user connects is there for the next message from the phone, unless a command still runs', async (t) => {
  const { claudeDaemon, read } = openDaemons(t)
  const countProcesses = () => read('processes').trim().split('\n').length
  // BEGIN leaves a background task open, so the session may not end yet although its tools are
  // old.
  await ask(claudeDaemon, 'telegram', 'BEGIN wordA')
  claudeDaemon.notifyConnectorStateChanged()
  await ask(claudeDaemon, 'telegram', 'wordB')
  assert.equal(countProcesses(), 1, 'the command would end with it')
  // The line with wordB reported an empty list of tasks, so now the process can be replaced. The
  // words of all three messages show that the new one resumed the same conversation.
  assert.deepEqual((await ask(claudeDaemon, 'telegram', 'wordC')).words, ['wordA', 'wordB', 'wordC'])
  assert.equal(countProcesses(), 2, 'only a new process reads the tools anew')
})

test('a message that comes while Claude Code goes on by itself gets its own answer, not what is said until then', async (t) => {
  const { claudeDaemon, programs, home, read } = createCliChats(t)
  const say = (text: string) =>
    `echo '${JSON.stringify(says['claude-code'](text))}'; echo '{"type":"result","session_id":"s"}'`
  // After its first answer the script begins again by itself, says so with an init line and waits
  // for the file `go`. Only then does it say wordBUILT, and it reads the second message after
  // that.
  programs.install(
    'claude',
    `read -r line; ${say('wordA')}; echo '{"type":"system","subtype":"init"}'; echo > ${home}/begun
     until [ -f ${home}/go ]; do sleep 0.01; done; ${say('wordBUILT')}
     read -r line; ${say('wordB')}; cat`,
  )
  await ask(claudeDaemon, 'telegram', 'Build it')
  await until(() => read('begun'))
  await new Promise(setImmediate) // what was printed before is read by then
  // Asked before `go` is there, so the message meets a session that is still at work.
  const answer = ask(claudeDaemon, 'telegram', 'And now?')
  await programs.run('/usr/bin/touch', [`${home}/go`], 5_000)
  // wordBUILT is passed on, but the end that follows it is not. If it were, the answer would stop
  // there and wordB would be taken for the next one.
  assert.deepEqual((await answer).words, ['wordBUILT', 'wordB'])
})

test('a message that Claude Code had begun to work on is not sent again', async (t) => {
  const { claudeDaemon, read } = openDaemons(t)
  await ask(claudeDaemon, 'telegram', 'wordA')
  // 'Thread not found' reads like a lost conversation, but it comes after the init line and so
  // isn't the first thing heard. A second process would show that the message was sent again.
  assert.equal((await ask(claudeDaemon, 'telegram', 'FAIL')).end, 'error')
  assert.equal(read('processes').trim().split('\n').length, 1)
})

test('a phone, on which nobody can begin a new chat, gets one when its conversation takes no more', async (t) => {
  const { claudeDaemon } = openDaemons(t)
  await ask(claudeDaemon, 'telegram', 'wordA')
  assert.equal((await ask(claudeDaemon, 'telegram', 'FULL')).end, 'error')
  // If the full conversation had been resumed, wordA would come back as well.
  assert.deepEqual((await ask(claudeDaemon, 'telegram', 'wordB')).words, ['wordB'])
})

/**
 * One piece of answer text in the format of each CLI, under the model names that
 * cliDispatcher.send takes.
 */
const says = {
  'claude-code': (text: string) => ({ type: 'assistant', message: { content: [{ type: 'text', text }] } }),
  codex: (text: string) => ({ type: 'item.completed', item: { type: 'agent_message', text } }),
  'gemini-cli': (content: string) => ({ type: 'message', role: 'assistant', content, delta: true }),
}
/**
 * The use of one tool in each format, under the same names.
 */
const calls = {
  'claude-code': { type: 'assistant', message: { content: [{ type: 'tool_use', id: 't', name: 'send_mail' }] } },
  codex: { type: 'item.completed', item: { type: 'mcp_tool_call', tool: 'send_mail' } },
  'gemini-cli': { type: 'tool_use', tool_name: 'send_mail' },
}
for (const [model, call] of Object.entries(calls)) {
  test(`when ${model} breaks off after it has used a tool, nobody else is to do the work again`, async (t) => {
    const { cliDispatcher, programs } = createCliChats(t)
    // The program's name is the model's up to the first dash: 'claude-code' becomes 'claude' and
    // 'codex' stays as it is. The script exits right after the tool call, with no text and no end
    // line.
    programs.install(model.replace(/-.*/, ''), `read -r line; echo '${JSON.stringify(call)}'; exit 1`)
    const answer = await cliDispatcher.send(model, 'Write to Bob', 'telegram', DEFAULT_EXTERNAL_CONTEXT)
    // `brokeOff` sets this apart from an answer that is merely empty, as the mail may already have
    // been sent.
    assert.deepEqual(answer, { text: '', brokeOff: true })
  })
}

for (const model of ['claude-code', 'codex', 'gemini-cli'] as const) {
  test(`what ${model} says before and after a tool does not run together`, async (t) => {
    const { cliDispatcher, programs, put } = createCliChats(t)
    // Putting a file below this path makes a folder of it, so it can't be written as a file.
    put('ada/cli-threads.json/full', '') // the conversation can't be noted, and the answer comes all the same
    const end = model === 'codex' ? { type: 'turn.completed' } : { type: 'result', session_id: 's' }
    // All three programs print the same order of lines, and `thread.started` must add no text for
    // those that don't use it.
    const lines = [
      { type: 'thread.started', thread_id: 't' },
      says[model]('I look.'),
      calls[model],
      says[model]('It rains.'),
      end,
    ]
    const print = lines.map((line) => `echo '${JSON.stringify(line)}'`).join('; ')
    // The last `cat` keeps the program up until its input closes, so the answer has to end by the
    // end line and not by the exit.
    programs.install(model.replace(/-.*/, ''), `read -r line; ${print}; cat >/dev/null`)
    const answer = await cliDispatcher.send(model, 'The weather?', 'telegram', DEFAULT_EXTERNAL_CONTEXT)
    assert.deepEqual(answer, { text: 'I look.\n\nIt rains.' })
  })
}
