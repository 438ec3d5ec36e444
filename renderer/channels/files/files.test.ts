/*
 * Runs the stores behind an agent's folder and a channel's files against bridges kept in memory,
 * and compares what lands there with what the stores show. openWorkspace pairs a plain object, the
 * disk, with a real workspace store; a test writes to that object directly to play the agent, and
 * goes through the store to play the user. Rounds of listing and delayed reads run on mocked
 * timers, so a test ticks the clock and then awaits settled before it looks. Some saves are
 * deliberately not awaited, to let the user type or move on while one is under way.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AgentFsEntry } from '../../../window-bridge/agent-files.ts'
import type { AgentFilesBridge } from '../../../window-bridge/agent-files-bridge.ts'
import type { ChannelFile, ChannelFileChange } from '../../../window-bridge/channel-files.ts'
import { createChannelFiles } from './channel/channel-files.ts'
import type { UnsavedTexts } from './edited-text.ts'
import { extOf, formatBytes, sortEntries } from './file-kinds.ts'
import { createAgentWorkspace } from './workspace/agent-workspace.ts'

/**
 * An immediate runs after the promise callbacks that are already queued, so the chained answers of
 * the fake bridges have arrived by then. The tests mock just setInterval or setTimeout, which
 * leaves this one real.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve))

test('names and sizes tell what a file is', () => {
  // A dot in a folder's name does not count, the last of two endings wins, and a name whose one
  // dot comes first is all extension.
  assert.deepEqual(['a/Photo.JPG', '.env', 'archive.tar.gz', 'a.b/Makefile'].map(extOf), ['.jpg', '.env', '.gz', ''])
  // The unit is picked before rounding: 1,048,575 / 1,024 is 1023.999, which prints as 1024.0 and
  // is still KB. Nothing goes beyond MB.
  const sizes = [0, 1_023, 1_024, 1_048_575, 1_048_576, 5_368_709_120].map(formatBytes)
  assert.deepEqual(sizes, ['0 B', '1023 B', '1.0 KB', '1024.0 KB', '1.0 MB', '5120.0 MB'])
  // The folder leads although its name sorts last, and file10 stands before file2 because digits
  // are compared as characters, not as numbers.
  const names = ['b.txt', 'file2', 'file10', 'A.md', 'zoo/'].map((name) => ({ name, isDirectory: name.endsWith('/') }))
  assert.deepEqual(
    sortEntries(names).map(({ name }) => name),
    ['zoo/', 'A.md', 'b.txt', 'file10', 'file2'],
  )
})

/** The folder of an agent in memory; a folder is null. */
function openWorkspace(disk: Record<string, string | Uint8Array | null>) {
  const answer = <Value>(value: Value) => Promise.resolve(value)
  // A folder and a path that does not exist both count as zero bytes.
  const bytesOf = (path: string) => Buffer.from(disk[path] ?? '')
  // Lists direct children only: the part before the last slash must equal the folder, and is empty
  // at the root. The length doubles as the time of change, so a file changed behind the store's
  // back must also change its length to be noticed.
  const list = (folder: string): AgentFsEntry[] =>
    Object.keys(disk)
      .filter((path) => path.slice(0, Math.max(path.lastIndexOf('/'), 0)) === folder)
      .map((path) => ({
        name: path.slice(path.lastIndexOf('/') + 1),
        isDirectory: disk[path] === null,
        size: bytesOf(path).length,
        modifiedAt: bytesOf(path).length,
      }))
  // An empty file has the version 'version ' and a missing one the empty string, so the two can be
  // told apart.
  const versionOf = (path: string) => (path in disk ? `version ${bytesOf(path)}` : '')
  // Without a version it overwrites. With one, it refuses if the file exists and has another
  // version by now; a path that is not there is written whatever the version says.
  const write = (_agent: string, path: string, content: string | Uint8Array | null, version?: string) => {
    const hasChanged = version !== undefined && path in disk && version !== versionOf(path)
    if (hasChanged) return answer({ success: false as const, hasChanged })
    disk[path] = content
    return answer({ success: true as const, version: versionOf(path) })
  }
  const bridge: AgentFilesBridge = {
    agentFsListDir: (_agent, path) => answer(list(path)),
    agentFsReadFile: (_agent, path) =>
      answer({
        content: bytesOf(path).toString(),
        size: bytesOf(path).length,
        modifiedAt: bytesOf(path).length,
        version: versionOf(path),
      }),
    agentFsReadFileBase64: () => answer(null),
    agentFsWriteFile: write,
    agentFsWriteFileBytes: write,
    agentFsCreateDir: (agent, path) => write(agent, path, null),
    // The disk stays as it is. The test that deletes looks only at the unsaved texts.
    agentFsDelete: () => answer({ success: true }),
    agentFsRename: (_agent, from, to) => {
      // The slash after the old name keeps a neighbour such as 'notes2' out when 'notes' is
      // renamed. The keys are collected first, as the loop adds and deletes some.
      for (const path of Object.keys(disk).filter((other) => other === from || other.startsWith(`${from}/`))) {
        disk[to + path.slice(from.length)] = disk[path]!
        delete disk[path]
      }
      return answer({ success: true })
    },
    agentFsPickAndCopy: () => answer({ success: true, copied: [] }),
  }
  const unsaved: UnsavedTexts = new Map()
  const useWorkspace = createAgentWorkspace(bridge, 'ada', unsaved)
  // Does what a click in the tree does, with the entry as the disk has it at this moment.
  const open = (path: string) => {
    const folder = path.slice(0, Math.max(path.lastIndexOf('/'), 0))
    return useWorkspace.getState().choose(path, list(folder).find(({ name }) => path.endsWith(name))!)
  }
  return { disk, unsaved, useWorkspace, open }
}

test('nothing that the user drops or makes takes the place of what the agent is', async (t) => {
  // Refused names and drops are reported on the console, which would clutter the output of the
  // test.
  t.mock.method(console, 'error', () => {})
  const { disk, useWorkspace, open } = openWorkspace({ 'config.json': '{}', notes: null })
  const { create, drop } = useWorkspace.getState()
  assert.equal(await create('file', 'config.json'), false)
  assert.equal(await create('file', 'Config.json'), false)
  // The first two are refused in the root, and plan.txt behind them still arrives: one refusal
  // does not end the drop.
  await drop([new File(['x'], 'CONFIG.json'), new File(['x'], 'config.json'), new File(['new'], 'plan.txt')])
  assert.deepEqual([disk['config.json'], Object.keys(disk)], ['{}', ['config.json', 'notes', 'plan.txt']])
  // With a folder selected, drops go into it, and there the name config.json is free to use.
  await open('notes')
  await drop([new File(['inner'], 'config.json')])
  assert.equal(Buffer.from(disk['notes/config.json']!).toString(), 'inner')
})

test('a save changes what the user has changed, and no other byte', async () => {
  // The bytes fc and df are no UTF-8 here. Each is decoded to U+FFFD, three bytes when encoded, so
  // the text comes to 9 bytes against 5 on the disk and the save is held back.
  const latin = Buffer.from('Gr\xfc\xdfe', 'latin1')
  const { disk, useWorkspace, open } = openWorkspace({ dos: 'a\r\nb\r\n', mixed: 'a\r\nb\n', latin })
  const { edit, save } = useWorkspace.getState()
  for (const path of Object.keys(disk)) {
    await open(path)
    edit('a\nc\n')
    await save()
  }
  // The file with \r\n throughout gets its line ends back, the mixed one is written as typed, and
  // latin is still the same buffer.
  assert.deepEqual(disk, { dos: 'a\r\nc\r\n', mixed: 'a\nc\n', latin })
})

test('what the user has typed waits while they look elsewhere, until the file is chosen once more or deleted', async () => {
  const { disk, unsaved, useWorkspace, open } = openWorkspace({ notes: null, 'notes/plan.md': 'one', other: 'two' })
  const { edit, save, rename, remove } = useWorkspace.getState()
  const shown = () => {
    const { preview } = useWorkspace.getState()
    return preview.state === 'text' && preview.edited.text
  }
  await open('notes/plan.md')
  edit('mine')
  await open('other')
  assert.equal(shown(), 'two')
  // The text waits under its path, so it has to move along when the folder is renamed, even with
  // another file open.
  await rename('notes', 'old')
  await open('old/plan.md')
  assert.equal(shown(), 'mine')
  await save()
  assert.equal(disk['old/plan.md'], 'mine')
  edit('more')
  // Choosing the file that is already open gives up 'more' and shows what is on the disk.
  await open('old/plan.md')
  assert.equal(shown(), 'mine')
  edit('last')
  // Not awaited: the answer comes when another file is open, and must still clear the text that
  // waits for this one.
  const saving = save()
  await open('other')
  await saving
  assert.equal(unsaved.size, 0)
  await open('old/plan.md')
  edit('first')
  // 'second' is typed on top of a save in flight. When that save lands, the waiting text must take
  // over the new version, or its own save would be refused as if somebody else had written.
  const savingFirst = save()
  edit('second')
  await open('other')
  await savingFirst
  await open('old/plan.md')
  await save()
  assert.equal(disk['old/plan.md'], 'second') // nobody else has written there
  edit('more')
  await remove('old')
  assert.equal(unsaved.size, 0)
})

test('the open file stays open when its folder gets another name, and a look that finds nothing new draws nothing', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] })
  const { useWorkspace, open } = openWorkspace({ notes: null, 'notes/plan.txt': 'a' })
  const end = useWorkspace.getState().follow()
  await open('notes')
  await open('notes/plan.txt')
  await useWorkspace.getState().rename('notes', 'old')
  const { selection, expanded } = useWorkspace.getState()
  assert.deepEqual([selection?.path, [...expanded]], ['old/plan.txt', ['', 'old']])
  // Each set of the store makes a new state object, so getting the same one back after a full
  // round proves that nothing was set.
  const seen = useWorkspace.getState()
  t.mock.timers.tick(5_000)
  await settled()
  assert.equal(useWorkspace.getState(), seen)
  end()
})

test('the user sees what the agent adds to the open file and saves it along, or is asked before it is lost', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] })
  const { disk, useWorkspace, open } = openWorkspace({ 'playbook.md': 'one' })
  const { follow, edit, save } = useWorkspace.getState()
  const end = follow()
  await open('playbook.md')
  // Written past the store, as the agent would do it. The length goes from 3 to 7, which the next
  // round takes for a change.
  disk['playbook.md'] = 'one\ntwo'
  t.mock.timers.tick(5_000)
  await settled()
  const { preview } = useWorkspace.getState()
  edit(`${preview.state === 'text' && preview.edited.text}\nthree`)
  await save()
  assert.equal(disk['playbook.md'], 'one\ntwo\nthree')

  edit('mine')
  // Two changes, so that the second round meets a text that has been reread once already. Neither
  // may pass its version on to what the user typed, or the save below would go through unasked.
  for (const line of ['four', 'four, again']) {
    disk['playbook.md'] = `one\n${line}`
    t.mock.timers.tick(5_000)
    await settled()
  }
  const isAsked = () => {
    const { preview: shown } = useWorkspace.getState()
    return shown.state === 'text' && shown.edited.isRefused
  }
  await save()
  assert.deepEqual([disk['playbook.md'], isAsked()], ['one\nfour, again', true])
  await save(true)
  assert.deepEqual([disk['playbook.md'], isAsked()], ['mine', false])
  // The forced save has brought back a version of its own, so an ordinary save works again.
  edit('mine, too')
  await save()
  assert.equal(disk['playbook.md'], 'mine, too')
  end()
})

test("an agent's change of a channel's file shows, and what the user has typed stays", async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const texts: Record<string, string> = { plan: 'one\r\n', seeds: 'tulips', log: 'the first of many lines' }
  const written: string[] = []
  // Does nothing until the store subscribes and puts its listener here.
  let tell = (_change: ChannelFileChange) => {}
  const files = Object.keys(texts).map((id) => ({ id, name: id, ext: null, mode: 'uploaded', size: 1 }) as ChannelFile)
  // The content serves as its own version. Both writing and attaching add to the same list, which
  // the checks read in order.
  const bridge = {
    channelFilesList: async () => ({ ok: true, files }),
    channelFilesRead: async (_channel: string, id: string) => {
      const { [id]: content } = texts
      return { ok: true, content, truncated: id === 'log', version: content }
    },
    channelFilesWrite: async (_channel: string, id: string, content: string, version?: string) => {
      if (version !== undefined && version !== texts[id]) return { ok: false, error: 'changed', reason: 'changed' }
      texts[id] = content
      written.push(content)
      return { ok: true, version: content }
    },
    channelFilesAttach: async (_channel: string, _name: string, content: string) => {
      written.push(content)
      return { ok: true }
    },
    channelFilesSubscribe: async () => ({ ok: true }),
    channelFilesUnsubscribe: async () => ({ ok: true }),
    onChannelFilesChanged: (listener: typeof tell) => {
      tell = listener
      return () => {}
    },
  }
  const useFiles = createChannelFiles(bridge as never, 'garden', new Map())
  const end = useFiles.getState().follow()
  await useFiles.getState().selectFile(files[0]!)
  await settled()
  await useFiles.getState().selectFile(files[0]!)
  // The notices about another file and another channel follow at once, and must not push out the
  // one about the open file.
  const change = async (id: string, text: string) => {
    texts[id] = text
    const told = (fileId: string, channelId = 'garden') => tell({ channelId, fileId } as ChannelFileChange)
    told(id)
    told('seeds') // just after it
    told(id, 'elsewhere')
    t.mock.timers.tick(200)
    await settled()
    return useFiles.getState().edited
  }
  assert.equal((await change('plan', 'two\r\n'))?.text, 'two\n')
  useFiles.getState().edit('mine\n')
  const edited = await change('plan', 'three\r\n')
  assert.deepEqual([edited?.text, edited?.saved], ['mine\n', 'three\n'])
  await useFiles.getState().save()
  assert.equal(useFiles.getState().edited?.isRefused, true)
  await useFiles.getState().revert()
  useFiles.getState().edit('four\n')
  await useFiles.getState().save()
  useFiles.getState().edit('mine\n')
  // No notice is sent, so only the version can show the change. The refusal is a question to the
  // user, not an error.
  texts['plan'] = 'five\r\n' // just now
  await useFiles.getState().save()
  assert.deepEqual([texts['plan'], useFiles.getState().error], ['five\r\n', ''])
  await useFiles.getState().save(true)
  // Taking the entries out leaves the list empty for the uploads below.
  assert.deepEqual(written.splice(0), ['four\r\n', 'mine\r\n'])

  await useFiles.getState().selectFile(files[2]!)
  useFiles.getState().edit('mine')
  await useFiles.getState().save()
  assert.equal(texts['log'], 'the first of many lines') // the others would be lost

  // The NUL comes after 3,015 characters of plain text, so a look at the beginning alone would not
  // find it.
  await useFiles.getState().upload(new File([`%PDF-1.5 ${'<< >> '.repeat(500)}stream\0`], 'a.pdf'))
  assert.match(useFiles.getState().error, /^a\.pdf is no text/)
  await useFiles.getState().upload(new File(['a'.repeat(25_000_001)], 'a.log'))
  assert.match(useFiles.getState().error, /Link it instead/)
  // Neither is UTF-8 when encoded: latin1 has ü as one byte, and the other uses two bytes a
  // character. Both must arrive as text, the second with its leading mark.
  const older = { latin1: 'Müller;1', utf16le: '\ufeffMüller\t1' } as const
  for (const [encoding, text] of Object.entries(older)) {
    await useFiles.getState().upload(new File([Buffer.from(text, encoding as BufferEncoding)], 'list.csv'))
  }
  assert.deepEqual(written, Object.values(older))
  end()
})
