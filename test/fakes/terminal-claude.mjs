#!/usr/bin/env node
/**
 * Claude Code as it looks in a terminal. It answers with what it was told, in JSON; "crash" ends it, and "Wait" has no end. With FIRST_QUESTION it asks
 * that before anything else.
 */
const RULE = '─'.repeat(40)
const field = `${RULE}\r\n❯ \r\n${RULE}\r\n  ⏵⏵ bypass permissions on (shift+tab to cycle)`

process.stdin.setRawMode(true)
process.stdout.write(process.env.FIRST_QUESTION ?? field)
let typed = ''
let said = ''
process.stdin.on('data', (keys) => {
  typed += keys
  if (typed.includes('\x03')) process.exit(0)
  if (!typed.endsWith('\r') || typed.endsWith('\\\r')) return process.stdout.write(keys) // or it is the next line
  const task = typed.trim()
  typed = ''
  if (!task) return
  const [first, ...more] = task.split('\n')
  const answer = `● ${JSON.stringify(task)}\r\n\r\n  That was all.\r\n\r\n`
  said += `❯ ${first}\r\n${more.map((line) => `  ${line}\r\n`).join('')}\r\n`
  process.stdout.write(`\x1b[2J\x1b[H${said}`)
  if (task === 'crash') process.exit(3)
  if (task.startsWith('Wait')) return process.stdout.write(`${field} · esc to interrupt`)
  said += answer
  process.stdout.write(answer + field)
})
