/*
 * Runs the app's MCP server on a Linux desktop made for the test, and lets a client find,
 * photograph, click and fill a zenity dialog by tool calls alone. A black terminal lies over the
 * dialog, so the picture must show what is beneath it and the click must go through it. The proof
 * is the text that zenity prints into a file.
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import sharp from 'sharp'
import { sessionVariables } from '../../desktop/linux/session-variables.ts'
import { startLinuxDesktop } from '../fakes/linux-desktop.ts'
import { MAX_WAIT_MS, TARVIO } from './device.ts'

type Content = { type: string; text?: string; data?: string }[]

test('a coding CLI works in a program of the user, through the card of the chat that lies over it', async (t) => {
  const desktop = await startLinuxDesktop()
  t.after(() => desktop.stop())
  const answerFile = join(desktop.environment.HOME!, 'answer')
  desktop.run('sh', ['-c', `zenity --entry --title=Question --text=Name > ${answerFile}`])

  const cli = new Client({ name: 'cli', version: '1' })
  t.after(() => cli.close())
  const env = { HOME: desktop.environment.HOME!, ...sessionVariables(desktop.environment) } // Codex hands on no more
  await cli.connect(new StdioClientTransport({ command: TARVIO, args: ['--tarvio-cua-mcp'], env }))
  const call = async (name: string, args: Record<string, unknown> = {}) => {
    const { content, isError = false } = await cli.callTool({ name, arguments: args })
    return { text: (content as Content)[0]!.text ?? '', content: content as Content, isError }
  }
  assert.equal((await cli.listTools()).tools.length, 12)

  const deadline = Date.now() + MAX_WAIT_MS
  // The dialog was started without waiting for its window, so the tool is asked until it lists
  // one.
  while (!/zenity/i.test((await call('cua_list_windows')).text)) {
    if (Date.now() > deadline) throw new Error('The question never came')
    await wait(50)
  }
  // The card covers the whole screen, and is black.
  const cardIsThere = join(desktop.environment.HOME!, 'card')
  // A terminal counts its geometry in columns and rows, not pixels.
  const look = ['-class', 'Tarvio', '-bg', 'black', '-geometry', '300x90+0+0']
  // The terminal itself runs `touch`, so the file appears only once it is up; the sleep keeps it
  // open.
  desktop.run('xterm', [...look, '-e', `touch ${cardIsThere}; sleep 300`])
  while (!existsSync(cardIsThere)) await wait(20)
  const { content } = await call('cua_screenshot')
  // The picture is about 1.024 times the display (1311 / 1280), so the piece cut out below is
  // measured in pixels of the picture.
  assert.match(content[2]!.text!, /picture is 1311x819, the display 1280x800/)
  const place = { left: 640, top: 415, width: 30, height: 20 } // in the field for the name
  const field = await sharp(Buffer.from(content[1]!.data!, 'base64')).extract(place).png().toBuffer()
  const { channels } = await sharp(field).stats()
  // Of at most 255, a mean above 200 in each channel is the light field; the black card would give
  // nearly 0.
  assert.ok(channels.every(({ mean }) => mean > 200))

  assert.equal((await call('cua_click', { x: 640, y: 412 })).isError, false)
  assert.equal((await call('cua_type', { text: 'Ada Lövelace €' })).isError, false)
  await call('cua_key_press', { keys: ['enter'] })
  // The shell creates the file empty before zenity starts, so its existence alone says nothing.
  while (!existsSync(answerFile) || !readFileSync(answerFile, 'utf8')) await wait(20)
  assert.equal(readFileSync(answerFile, 'utf8'), 'Ada Lövelace €\n')
})
