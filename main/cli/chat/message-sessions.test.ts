/*
 * Tests the chat managers of the coding CLIs with shell scripts installed as their programs. The
 * scripts print JSON lines, which become what the tab is told, and leave arguments, input or marks
 * in files of the home folder, which the tests read back. A run goes on after `sendMessage` has
 * resolved, so the tests wait with `until` for an end, a file or a note before they look at the
 * outcome.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createCliChats, until } from './chat-fixture.ts'

/**
 * The JSON stands between single quotes of the shell, so a text with an apostrophe would break the
 * script.
 */
const say = (text: string) =>
  `echo '${JSON.stringify({ type: 'item.completed', item: { type: 'agent_message', text } })}'`

/**
 * One path has a space and the other a very long folder name before `tarvio`. Both must be found
 * by what follows from there.
 */
const drawn = {
  type: 'mcp_tool_call',
  tool: 'image_generate',
  result: {
    content: [
      {
        type: 'text',
        text: `Generated 2 images. Saved to /x y/tarvio/images/a.png, /${'x'.repeat(500)}/tarvio/images/b.png`,
      },
    ],
  },
}

/** Codex as a script that notes its arguments and input, and acts by the words in the message. */
function openCodex(t: TestContext) {
  const chats = createCliChats(t)
  const { home, programs, codexManager } = chats
  // Each run counts the `run.*` files before it writes its own, so the first is run 0. It looks
  // for its word from `<user_message>` on, so a SLOW that is told as prior conversation sets
  // nothing off. For SLOW, `sleep` runs in the background because a shell acts on a trapped signal
  // during `wait`, but not before a foreground command ends. Its output goes elsewhere, so it does
  // not hold the pipe open after the script has ended.
  programs.install(
    'codex',
    `run=$(ls ${home}/run.* 2>/dev/null | wc -l | tr -d ' ')
     printf '%s\\n' "$@" > ${home}/run.$run; cat > ${home}/input.$run
     echo '{"type":"thread.started","thread_id":"thread"}'
     end() { ${say('Half')}; exit 1; }
     message=$(sed -n '/^<user_message>/,$p' ${home}/input.$run)
     case "$message" in
       *LONG*) ${say('Long '.repeat(200))}; sleep 20 >/dev/null 2>&1;;
       *SLOW*) trap end TERM; echo > ${home}/slow; sleep 20 >/dev/null 2>&1 & wait;;
       *FAIL*) ${say('Half')}; echo 'Warning: old. Flags.' >&2; echo 'not logged in' >&2; exit 1;;
       *DRAW*) echo '${JSON.stringify({ type: 'item.completed', item: drawn })}'; ${say('A fox')}; echo '{"type":"turn.completed"}';;
       *MUTE*) echo 'ERROR codex_core::session: failed to record rollout items' >&2; exit 1;;
       *) ${say('Whole')}; echo '{"type":"turn.completed","usage":{"input_tokens":1}}';;
     esac`,
  )
  return {
    ...chats,
    send: (text: string, options = {}) => codexManager.sendMessage(text, 'tab', options),
    // Each argument ends with a newline, so the split leaves an empty entry at the end, which is
    // cut off.
    args: (run: number) => chats.read(`run.${run}`).split('\n').slice(0, -1),
  }
}

test('a conversation goes on in its thread, and hears once what was said elsewhere', async (t) => {
  const { codexManager, send, ends, args, read, notesOf } = openCodex(t)
  codexManager.startSession('tab', { digest: 'User: Before', prompts: ['0', '1'], model: 'gpt-5.5' })
  // Both are sent without waiting in between, so the second finds the tab busy and is turned away
  // rather than queued.
  assert.deepEqual(await Promise.all([send('One'), send('Two')]), [true, { ok: false, reason: 'busy' }])
  await until(() => ends().length)
  assert.partialDeepStrictEqual(ends(), [{ type: 'task_complete', result: 'Whole', sessionId: 'thread' }])
  // The two turns of this digest belong to prompts 0 and 1, which the thread knows by now. Nothing
  // is news, and the second input must hold no prior conversation.
  codexManager.startSession('tab', {
    digest: 'User: Before\n\nUser: One\n\nAssistant: Whole',
    prompts: ['0', '1', '2'],
  })
  await send('Three', { images: ['/a.png'] })
  await until(() => ends().length === 2)
  assert.deepEqual(args(0).slice(0, 5), [
    ...['exec', '--json', '--dangerously-bypass-approvals-and-sandbox', '-c', 'model="gpt-5.5"'],
  ])
  assert.deepEqual(args(1).slice(-6), ['resume', 'thread', '--image', '/a.png', '--', '-'])
  assert.match(
    read('input.0'),
    /<prior_conversation [^>]*>\nUser: Before\n[\s\S]*<user_message>\nOne\n<\/user_message>$/,
  )
  assert.doesNotMatch(read('input.1'), /prior_conversation/)
  await until(() => notesOf('ada', 'codex').length === 2)
  // Another model than that of the thread: Codex gives up the conversation, so the next run must
  // not resume.
  codexManager.startSession('tab', { model: 'gpt-5.4' })
  await send('Four')
  assert.ok(!args(2).includes('resume'))
})

test('a picture that was made for the tab is shown there, before the answer goes on', async (t) => {
  const { send, ends, told, put } = openCodex(t)
  // Just one of the two pictures exists, so the other must arrive by name with empty data.
  put('ada/tarvio/images/a.png', 'fox')
  await send('DRAW')
  await until(() => ends().length)
  // Takes the first two events of either kind, so the test also fails when the text overtakes the
  // picture, whose file has to be read first.
  const [made, answer] = told().filter(({ type }) => type === 'tool_call_complete' || type === 'text_chunk')
  const [a, b] = made?.type === 'tool_call_complete' ? (made.attachments ?? []) : []
  assert.partialDeepStrictEqual(a, { type: 'image', name: 'a.png', dataUrl: `data:image/png;base64,${btoa('fox')}` })
  assert.partialDeepStrictEqual(b, { name: 'b.png', dataUrl: '' })
  assert.equal(answer?.type, 'text_chunk')
})

test('after Stop the next message gets its own answer, and tells of the one that got none', async (t) => {
  const { codexManager, send, ends, said, read } = openCodex(t)
  codexManager.startSession('tab', { digest: '', prompts: ['1'] })
  await send('SLOW')
  // The script writes this file after it has set its trap, so Stop meets a program that can still
  // say `Half`.
  await until(() => read('slow'))
  codexManager.interrupt('tab')
  // The tab is free at once, though the stopped process may still be ending.
  assert.equal(codexManager.hasRunningSession('tab'), false)
  codexManager.startSession('tab', { digest: 'User: SLOW', prompts: ['1', '2'] })
  await send('Next')
  await until(() => ends().length)
  assert.equal(codexManager.hasRunningSession('tab'), false)
  // Not in the tab that another model answers, where the two answers would mix.
  assert.deepEqual([codexManager.findIdleTabId(), codexManager.findIdleTabId('tab')], ['tab', undefined])
  // The `Half` of the stopped run must not get into this answer.
  assert.equal(said(), 'Whole')
  assert.partialDeepStrictEqual(ends(), [{ type: 'task_complete', result: 'Whole' }])
  // The thread was given SLOW but did not answer it, so it has to be told of it again as prior
  // conversation.
  assert.match(read('input.1'), /<prior_conversation [^>]*>\nUser: SLOW\n/)
})

test('without a next message, a stopped run tells with its end what it had said by then', async (t) => {
  const { codexManager, send, ends, said, read } = openCodex(t)
  await send('SLOW')
  await until(() => read('slow'))
  codexManager.interrupt('tab')
  await until(() => ends().length)
  // `Half` is printed after Stop. `MessageRun` still adds it to the exchange but no longer passes
  // it on, so it stands in the result while nothing was said in the tab. The script's exit code 1
  // does not make this an error.
  assert.partialDeepStrictEqual(ends(), [{ type: 'task_complete', result: 'Half' }])
  assert.equal(said(), '')
})

test('what had arrived before Stop is shown before the end, not typed on behind it', async (t) => {
  const { codexManager, send, said } = openCodex(t)
  await send('LONG')
  await until(() => said())
  codexManager.interrupt('tab')
  // Checked right after `interrupt` without waiting: all 1000 characters must have been shown by
  // the time it returns.
  assert.equal(said(), 'Long '.repeat(200))
})

test('a Stop that comes before the program has begun keeps it from starting', async (t) => {
  const { codexManager, send, read } = openCodex(t)
  // Not awaited, so Stop arrives while the message is still being prepared. The sending itself
  // still counts as accepted.
  const sending = send('One')
  codexManager.interrupt('tab')
  assert.equal(await sending, true)
  // Gives a program that was started after all a turn of the event loop. An absent file reads as
  // an empty string.
  await new Promise(setImmediate)
  assert.equal(read('run.0'), '')
})

/**
 * FAIL has a warning before the real reason, and the reason must win. MUTE writes a mere notice to
 * its error output, which leaves nothing but the exit code to tell.
 */
const failures = [
  {
    prompt: 'FAIL',
    message: "Codex isn't authenticated. Open a terminal and re-run the CLI's login command, then retry.",
  },
  { prompt: 'MUTE', message: 'Codex exited with code 1' },
]
for (const { prompt, message } of failures) {
  test(`a run that failed does not say that it was completed, but '${message}'`, async (t) => {
    const { send, ends } = openCodex(t)
    await send(prompt)
    await until(() => ends().length)
    // Compares the whole list, so a second end or a leftover result such as `Half` would fail
    // here.
    assert.deepEqual(ends(), [{ type: 'error', message, isError: true }])
  })
}

test('what was said is noted for the account in which it was said, also when that has left meanwhile', async (t) => {
  const { codexManager, send, notesOf, read, switchAccount, told, memorySync } = openCodex(t)
  const announced: unknown[] = []
  memorySync.setMemorySyncHook((record) => announced.push(record))
  await send('SLOW')
  await until(() => read('slow'))
  // The account changes while the run is still going, before the managers are reset. The note must
  // follow the account under which the message was sent, and the tab must hear nothing more.
  switchAccount('bob')
  codexManager.resetForAccountProfile()
  await until(() => notesOf('ada', 'codex').length)
  assert.deepEqual([notesOf('bob', 'codex'), told()], [[], []])
  assert.deepEqual(announced, [], "it would go to the cloud as the next user's")
})

test('a picture whose path has a comma reaches Codex whole', async (t) => {
  const { send, ends, args, put, home } = openCodex(t)
  put('a,b.png', 'picture')
  await send('Look', { images: [join(home, 'a,b.png')] })
  await until(() => ends().length)
  // The last two arguments are `--` and `-`, so the third from the end is the picture. Its path
  // must have lost the comma of `a,b.png`, which means that Codex gets it under another one.
  assert.match(args(0).at(-3)!, /^[^,]+\.png$/)
})

test('the tools of each CLI hear which tab it answers', async (t) => {
  const { claudeCodeManager, codexManager, geminiManager, programs, read, home } = createCliChats(t)
  for (const name of ['claude', 'codex', 'gemini']) {
    // Writes the variable before the arguments, so a line that begins with the tab shows that it
    // came through the environment. Codex is checked by an argument that sets it for its tool
    // server.
    programs.install(name, `echo "$TARVIO_CHAT_TAB_ID" "$@" > ${home}/${name}; cat >/dev/null`)
  }
  await claudeCodeManager.startSession({ tabId: 'tab 1' })
  await codexManager.sendMessage('Hello', 'tab 2')
  await geminiManager.sendMessage('Hello', 'tab 3')
  await until(() => read('claude') && read('codex') && read('gemini'))
  assert.match(read('claude'), /^tab 1 /)
  assert.match(read('codex'), /mcp_servers\.tarvio_cua\.env\.TARVIO_CHAT_TAB_ID="tab 2"/)
  assert.match(read('gemini'), /^tab 3 /)
})

test('Gemini tries the next model with the same message, begins anew when it has lost the conversation, and the tab hears only of the answers', async (t) => {
  const { geminiManager, programs, ends, said, read, home } = createCliChats(t)
  programs.install(
    'gemini',
    `run=$(ls ${home}/input.* 2>/dev/null | wc -l | tr -d ' '); cat > ${home}/input.$run; echo "$@" > ${home}/args
     case "$*" in
       *--resume*) echo 'Error resuming session: No previous sessions found for this project.' >&2; exit 42;;
       *'--model gemini-2.5-pro '*)
         echo '{"type":"init","session_id":"not kept"}'
         echo '{"type":"error","message":"Requested entity was not found."}'
         echo 'ModelNotFoundError: Requested entity was not found.' >&2; exit 1;;
     esac
     echo '{"type":"init","session_id":"gone soon"}'
     echo '{"type":"message","role":"assistant","content":"He","delta":true}'
     echo '{"type":"message","role":"assistant","content":"llo","delta":true}'
     echo '{"type":"result","status":"success","stats":{"input_tokens":3,"output_tokens":2}}'`,
  )
  // The first run is refused this model, and the message goes out again with a fallback. The
  // session id `not kept` of the refused run must not be resumed, or the script would exit with
  // 42.
  geminiManager.startSession('tab', { model: 'gemini-2.5-pro', digest: 'User: Before' })
  await geminiManager.sendMessage('One', 'tab')
  await until(() => ends().length)
  assert.equal(said(), 'Hello')
  assert.partialDeepStrictEqual(ends(), [{ type: 'task_complete', result: 'Hello', usage: { total_tokens: 5 } }])
  assert.match(read('input.1'), /User: Before/)
  // The repeated run gets the same input, digest included, as if the first had not taken place.
  assert.equal(read('input.1'), read('input.0'))

  // The two photos share one folder, `/usr` is a folder itself, the letter lies directly in the
  // home folder, and the last path is relative. That leaves `/photos` and `/usr`.
  const files = ['/photos/a.png', '/photos/b.png', '/usr', join(home, 'letter.pdf'), 'pasted.png']
  // Resumes `gone soon` first, which the script refuses. The message then runs again without an
  // id, and the arguments read below are those of this last run.
  await geminiManager.sendMessage('Two', 'tab', { files })
  await until(() => ends().length === 2)
  // It reads nowhere else, and no letter may have it read the whole home folder.
  assert.match(read('args'), / --include-directories \/photos --include-directories \/usr\n$/)
  assert.partialDeepStrictEqual(ends()[1], { type: 'task_complete', result: 'Hello' })
})

test('Gemini does nothing twice when a tool did not find what it looked for', async (t) => {
  const { geminiManager, programs, ends, said, read, home } = createCliChats(t)
  // The error line reads like that of a missing model, but a tool has been called by then, so
  // `shallRepeat` takes the suspicion back and the run is judged by its exit code 0.
  programs.install(
    'gemini',
    `echo run >> ${home}/runs; cat >/dev/null
     echo '{"type":"message","role":"assistant","content":"I answer them."}'
     echo '{"type":"tool_use","tool_name":"tarvio_gmail_send"}'
     echo 'Error executing tool: Requested entity was not found.' >&2
     echo '{"type":"message","role":"assistant","content":"One mail is gone."}'
     echo '{"type":"result","status":"success"}'`,
  )
  await geminiManager.sendMessage('Answer my mails', 'tab')
  await until(() => ends().length)
  // The result holds what came after the tool call, while the tab has seen both parts as
  // paragraphs.
  assert.partialDeepStrictEqual(ends(), [{ type: 'task_complete', result: 'One mail is gone.' }])
  assert.equal(said(), 'I answer them.\n\nOne mail is gone.')
  // One line for each start of the program, so a repeated run would show here.
  assert.equal(read('runs'), 'run\n')
})
