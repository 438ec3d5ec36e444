/*
 * Tests how media files named in a tool's output are found and turned into attachments. Each test
 * gets a temporary home folder of its own with real files, as the collector depends on where they
 * lie and how large they are.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { extractMediaPaths, MediaInToolOutput } from './media-in-tool-output.ts'

let home: string
beforeEach(() => {
  home = mkdtempSync('/var/tmp/tarvio-media-') // not in one of the allowed folders
  for (const folder of ['Desktop', 'Downloads', 'Musik', 'Secrets', 'account', '.config']) mkdirSync(join(home, folder))
})
afterEach(() => rmSync(home, { recursive: true }))

test('a path ends with the last media extension of its run', () => {
  // A blank ends a run, so of "/b/c d/e.MP4" only "/e.MP4" is found. An escaped line break within
  // JSON also parts two paths.
  const paths: [text: string, ...paths: string[]][] = [
    ['Saved to /tmp/a.png. And (/b/c d/e.MP4)', '/tmp/a.png', '/e.MP4'],
    ['{"path":"/tmp/a.b/c.jpeg","text":"x.png"}', '/tmp/a.b/c.jpeg'],
    ['{"output":"/tmp/a.png\\n/tmp/b.png\\n"}', '/tmp/a.png', '/tmp/b.png'],
    ['file:///tmp/a.pngx /.png /tmp/a.tiff /tmp', '///tmp/a.png'],
  ]
  for (const [text, ...found] of paths) assert.deepEqual(extractMediaPaths(text), found, text)
})

test('files that a tool names are shown from the allowed folders only, each once', async () => {
  // One byte by default, because an empty file is among those that must not be shown.
  const write = (path: string, content = 'x') => {
    writeFileSync(join(home, path), content)
    return join(home, path)
  }
  const chart = write('Desktop/chart.png')
  // Makes a folder with another name than the usual "Music" the user's music folder; the song in
  // it is expected among the attachments.
  write('.config/user-dirs.dirs', 'XDG_MUSIC_DIR="$HOME/Musik"')
  const songs = [write('Musik/song.MP3'), write('account/song.MP3')]
  const film = write('Downloads/film.mp4')
  // Grows the file to 60 MiB without writing that much, which puts it over the size limit.
  truncateSync(film, 60 * 1024 * 1024)
  const hidden = write('Secrets/key.png')
  mkdirSync(join(home, 'Desktop/folder.png'))
  const others = [
    film,
    hidden,
    write('Desktop/empty.png', ''),
    write('Desktop/scan.tiff'),
    join(home, 'Desktop/folder.png'),
  ]
  // Joined with `concat`, since `join` would resolve the dots. The first path leaves an allowed
  // folder for a forbidden one, and the second names the chart again, which must still appear
  // once.
  const detours = [join(home, 'Desktop').concat('/../Secrets/key.png'), join(home, 'Desktop').concat('/./chart.png')]

  const media = new MediaInToolOutput({ homeFolder: home, accountFolder: () => join(home, 'account') })
  const attachments = await media.collectMediaAttachments([chart, ...others, ...detours, ...songs].join(' '))
  assert.deepEqual(attachments, [
    { type: 'image', name: 'chart.png', mimeType: 'image/png', path: chart, dataUrl: 'data:image/png;base64,eA==' },
    ...songs.map((path) => {
      return { type: 'audio', name: 'song.MP3', mimeType: 'audio/mpeg', path, dataUrl: 'data:audio/mpeg;base64,eA==' }
    }),
  ])
  // `~` and `$HOME` have to stand for the `homeFolder` given above, as the chart lies only there.
  for (const command of ['convert a.svg ~/Desktop/chart.png', 'cp a.png "$HOME/Desktop/chart.png"']) {
    assert.partialDeepStrictEqual(await media.collectMediaAttachments(command), [{ path: chart }])
  }
  assert.deepEqual(await media.collectMediaAttachments(chart, Date.now() + 60_000), []) // it was there before
})

test('of a long list only the first few files are shown, and never more than 20 MB', async () => {
  const paths = [1, 2, 3, 4, 5, 6].map((number) => join(home, `Desktop/${number}.png`))
  for (const path of paths) writeFileSync(path, 'x')
  // Two files of 15 MiB exceed 20 MB together, so the second of them is passed over, yet the small
  // ones after it still fit. 6.png would fit too and is missing because of the limit on their
  // number.
  truncateSync(paths[1]!, 15 * 1024 * 1024)
  truncateSync(paths[2]!, 15 * 1024 * 1024)
  const media = new MediaInToolOutput({ homeFolder: home, accountFolder: () => join(home, 'account') })
  const shown = await media.collectMediaAttachments(paths.join('\n'))
  assert.deepEqual(
    shown.map(({ name }) => name),
    ['1.png', '2.png', '4.png', '5.png'],
  )
})
