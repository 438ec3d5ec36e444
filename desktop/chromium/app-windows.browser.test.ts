/*
 * Drives real browser windows through the app's own window classes and checks both ends of the
 * bridge, from the script run in a page to the handler that answers it. The tests share one
 * TestWindows, its browser and its folder, and steer the answers by replacing `answer`. Where the
 * browser acts in its own time, they poll for the effect. Order counts near the end, where tests
 * end or kill the browser that the earlier ones used.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { after, before, beforeEach, test } from 'node:test'
import type { AppWindow } from '../desktop-shell.ts'
import { buildTestPages, inPage, pageOf, TestWindows } from './test-windows.ts'
import { WindowGround } from './window-ground.ts'

let windows: TestWindows
let answer: (channel: string, args: unknown[]) => unknown
const messages: { from: number; channel: string; args: unknown[] }[] = []

before(async () => {
  windows = new TestWindows(await buildTestPages())
  // The handler looks `answer` up at each request, so a test can replace it while its window is
  // open. Being async, it turns what `answer` throws into a rejection, which the page gets as its
  // error.
  windows.serve({
    request: async (_from, channel, args) => answer(channel, args),
    message: (from, channel, args) => messages.push({ from: from.id, channel, args }),
  })
})
beforeEach(() => {
  answer = () => undefined
  // Emptied in place, because the handler above keeps pushing into this same array.
  messages.length = 0
})
after(async () => {
  // The browser ends before its folder is removed; the retries cover files that are let go of a
  // little later.
  await windows.closeAll()
  await rm(windows.folder, { recursive: true, maxRetries: 10 })
})

test('a page asks the app and hears from it', async () => {
  const window = await windows.openLoaded()
  const asked: unknown[] = []
  answer = (channel, args) => {
    asked.push([channel, args])
    if (channel === 'tarvio:open-external') throw new Error('Not that one')
    return args[0]
  }
  // 250 lies above 127, so a byte that was read as signed or as text on its way would not come
  // back the same.
  const returned = await inPage(window, `tarvio.pasteImage(new Uint8Array([1, 250])).then((bytes) => [...bytes])`)
  assert.deepEqual(returned, [1, 250])
  assert.deepEqual(asked, [['tarvio:paste-image', [Buffer.from([1, 250])]]])
  // Above the 500,000 bytes that cross whole, so this goes in five parts: four of 250,000 and one
  // of 234,567. The last byte is 1,234,566 % 251 = 148, which shows that the parts were joined in
  // order and to the end.
  const large = `tarvio.pasteImage(Uint8Array.from({ length: 1_234_567 }, (_, index) => index % 251))`
  assert.deepEqual(await inPage(window, `${large}.then((bytes) => [bytes.length, bytes[1_234_566]])`), [1_234_567, 148])
  assert.equal((asked.pop() as [string, Buffer[]])[1][0]!.length, 1_234_567)
  const refused = inPage(window, `tarvio.openExternal('x').catch((error) => error.message)`)
  assert.equal(await refused, 'Not that one')
  // JSON has no form for a BigInt and throws on it. The call has to fail with that error instead
  // of waiting for an answer.
  assert.match(`${await inPage(window, `tarvio.openExternal(10n).catch((error) => error.message)`)}`, /BigInt/)
  // Each repeat is five UTF-16 units long, so the text has 550,003 and is cut at 250,000 and
  // 500,000. The three units of "one" shift both cuts to between the two halves of the emoji.
  const text = `one${'€😀"\n'.repeat(110_000)}` // crosses in several parts and pieces, cut in the middle of a character
  // Answers false when the text arrived changed, so damage on either way fails the comparison
  // below.
  answer = (_channel, [asked]) => asked === text && text
  assert.equal(await inPage(window, `tarvio.openExternal('one' + '€😀"\\n'.repeat(110_000))`), text)

  // `heard` is left undeclared to become a global, which the later scripts can still read.
  await inPage(window, `{ heard = []; tarvio.onThemeChange((...args) => heard.push(args)); tarvio.hideWindow() }`)
  // What follows a long text does not overtake it.
  for (const count of [text, 1, 2]) window.push('tarvio:theme-changed', count, undefined, { gone: undefined })
  // A full round trip, after which the pushes sent before it have reached the page.
  await inPage(window, 'tarvio.getTheme()')
  // An undefined argument keeps its place in the list by way of the marker, while JSON drops a key
  // whose value is undefined, so the record arrives empty. The comparison with undefined is made
  // in the page, since the result travels back as plain data.
  assert.deepEqual(await inPage(window, 'heard.map(([count, none, record]) => [count, none === undefined, record])'), [
    [text, true, {}],
    [1, true, {}],
    [2, true, {}],
  ])
  assert.deepEqual(messages, [{ from: window.id, channel: 'tarvio:hide-window', args: [] }])
})

test('an expected window is opened ahead, and another one when the user has closed it by then', async () => {
  const { devtools } = pageOf(await windows.openLoaded())
  const listPages = async () => {
    const { targetInfos } = await devtools.send('Target.getTargets')
    const pages = targetInfos.filter(({ type }: { type: string }) => type === 'page')
    return pages.map(({ targetId }: { targetId: string }) => targetId)
  }
  const before = await listPages()
  // Leaves out the pages that were there at the start, so what earlier tests left open does not
  // count.
  const listNewPages = async () => (await listPages()).filter((page: string) => !before.includes(page))
  const expectWindow = async () => {
    windows.expect({ title: 'Tarvio', background: '#f5f3ef' })
    while ((await listNewPages()).length === 0);
    return listNewPages()
  }
  const expected = await expectWindow()
  const window = await windows.openLoaded()
  // The same target id means that the window took over the page opened ahead and did not open a
  // second one.
  assert.deepEqual(await listNewPages(), expected)

  window.destroy()
  while ((await listNewPages()).length > 0);
  const [closed] = await expectWindow()
  // Closes the waiting window behind the app's back, as a user would. The next open must notice
  // this and not take the closed target.
  await devtools.send('Target.closeTarget', { targetId: closed })
  while ((await listNewPages()).length > 0);
  await windows.openLoaded()
})

test('an answer that comes after a reload is not taken for that of a new request', async () => {
  const window = await windows.openLoaded()
  const late = Promise.withResolvers<string>()
  answer = () => late.promise
  inPage(window, 'tarvio.getTheme()').catch(() => {}) // ends with its page
  window.loadQuery({ again: '1' })
  // Listening only now is early enough, because `loadQuery` starts the load in a later turn and
  // never within the call.
  await new Promise<void>((resolve) => window.on('loaded', resolve))
  const second = Promise.withResolvers<string>()
  answer = () => second.promise
  const asked = inPage(window, 'tarvio.getTheme()')
  // The old request is answered first and the new one 50 ms later, so a page that took whichever
  // answer came first would return 'late'.
  late.resolve('late')
  setTimeout(() => second.resolve('right'), 50)
  assert.equal(await asked, 'right')
})

test('what leaves the page is decided by the app before anything reaches a server', async () => {
  const served: (string | undefined)[] = []
  const server = createServer((request, response) => {
    served.push(request.url)
    response.end()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const decided: string[] = []
  const size = { title: '', background: '#ffffff', width: 400, height: 300, minWidth: 0, minHeight: 0 }
  const window = await windows.openLoaded({
    popup: (url, own) => {
      decided.push(`popup ${url} ${own}`)
      return url.endsWith('/allowed') ? size : null
    },
    mayNavigate: (url, own) => {
      decided.push(`navigate ${url} ${own}`)
      return own
    },
  })
  // `void` makes each script end in undefined, since a window object could not be handed back as
  // plain data.
  for (const step of [
    `void window.open('${site}/refused')`,
    `void (location.href = '${site}/away')`,
    `void window.open('${site}/allowed')`,
  ]) {
    // Each step waits for its decision, which fixes the order of the list compared below.
    const before = decided.length
    await inPage(window, step)
    await until(() => decided.length > before)
  }
  await until(() => served.includes('/allowed'))
  assert.deepEqual(decided, [
    `popup ${site}/refused false`,
    `navigate ${site}/away false`,
    `popup ${site}/allowed false`,
  ])
  // The browser asks for the icon by itself, so that request says nothing about the decisions.
  assert.deepEqual(
    served.filter((path) => path !== '/favicon.ico'),
    ['/allowed'],
  )
  assert.equal(await inPage(window, 'location.href'), 'http://tarvio.localhost/')
  server.close()
  // Connections that the browser keeps open could otherwise hold up the end of the server.
  server.closeAllConnections()
})

test('no other program of this computer can pass off a page as one of the app', async () => {
  const server = createServer((_request, response) => response.end())
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  const window = await windows.openLoaded()
  // With `no-cors` any answer at all fulfils the fetch, so 'not found' means that none came. The
  // other name shows that the server can be reached on this port, which leaves the app's own name
  // as the only difference.
  const load = (host: string) =>
    inPage(window, `fetch('http://${host}:${port}', { mode: 'no-cors' }).then(() => 'answered', () => 'not found')`)
  assert.deepEqual([await load('other.localhost'), await load('tarvio.localhost')], ['answered', 'not found'])
  server.close()
  server.closeAllConnections()
})

test('a page learns where a file lies that the user picked, and the app hears of it', async () => {
  const given: string[] = []
  windows.onFileGiven((file) => given.push(file))
  const window = await windows.openLoaded()
  const path = join(windows.folder, 'a picked file.txt')
  await writeFile(path, 'text')
  const { devtools } = pageOf(window)
  const { root } = await devtools.send('DOM.getDocument')
  const { nodeId } = await devtools.send('DOM.querySelector', { nodeId: root.nodeId, selector: 'input' })
  await devtools.send('DOM.setFileInputFiles', { nodeId, files: [path] })
  assert.equal(await inPage(window, `tarvioFiles.pathOf(document.querySelector('input').files[0])`), path)
  // A file made by a script has a name but no place on the disk. It yields an empty path, and the
  // list below shows that the app does not hear of it.
  assert.equal(await inPage(window, `tarvioFiles.pathOf(new File(['made up'], '/etc/passwd'))`), '')
  assert.deepEqual(given, [path])
})

test('an overlay opens on the ground of the theme that its page had last', async () => {
  const background = '#00000000'
  const window = await windows.openLoaded({ background })
  const setTheme = `document.documentElement.style.setProperty('--tarvio-code-bg', '#f0eee8')`
  // The page reports its ground when the class of the root changes. Setting the colour alone would
  // go unnoticed.
  await inPage(window, `${setTheme}; document.documentElement.className = 'light'`)
  // A new object for each try, as at the next start of the app, so the colour cannot come from the
  // memory of the one in use.
  const nextStart = () => new WindowGround(() => join(windows.folder, 'ground')).behind(background)
  await until(() => nextStart() === '#f0eee8')
})

test("a dialog of the host's own asks and decides", async () => {
  // The first question is answered with 'Ada'. That name is then asked as the second question,
  // which the host refuses, so the dialog decides on the name and the message of the error.
  const html = `<script>askHost('name?').then((name) => askHost(name).catch((error) => decide([name, error.message])))</script>`
  const answer = (question: unknown) => {
    if (question !== 'name?') throw new Error('no more')
    return 'Ada'
  }
  assert.deepEqual(await windows.ask({ title: '', background: 'Canvas', html, width: 300, height: 200, answer }), [
    'Ada',
    'no more',
  ])
})

test('a crashed page ends its window and a killed browser all of them; another opens at once', async () => {
  // Windows left by earlier tests would show up in the list of those that survive the first crash.
  for (const window of windows.all()) window.destroy()
  const events: string[] = []
  const [first, second, third] = [await windows.openLoaded(), await windows.openLoaded(), await windows.openLoaded()]
  for (const [name, window] of Object.entries({ first, second, third })) {
    window.on('crashed', (reason) => events.push(`${name} ${reason}`))
    window.on('closed', () => events.push(`${name} closed`))
  }
  // 'crashed' is emitted before 'closed', so the new window is asked for while the third is still
  // ending and the browser has just gone.
  const replaced = new Promise<AppWindow>((resolve) => {
    third.on('crashed', () => resolve(windows.openLoaded()))
  })
  // Not awaited, because the page that would answer is the one that crashes.
  pageOf(first).devtools.send('Page.crash')
  await until(() => first.gone)
  assert.deepEqual(windows.all(), [second, third])
  pageOf(second).devtools.send('Browser.crash')
  assert.equal(await inPage(await replaced, 'document.title'), 'Page')
  assert.deepEqual(events, [
    'first crashed',
    'first closed',
    'second killed',
    'second closed',
    'third killed',
    'third closed',
  ])
})

/**
 * Takes plain and async conditions alike and tries again every 10 ms. It sets no limit itself, so
 * a condition that never holds keeps the test waiting.
 */
async function until(holds: () => unknown) {
  while (!(await holds())) await new Promise((resolve) => setTimeout(resolve, 10))
}

test('a right click in a field or on its label offers to edit the text, and never the menu of the browser', async () => {
  const window = await windows.openLoaded()
  const { devtools } = pageOf(window)
  await inPage(
    window,
    `{
      document.body.innerHTML =
        '<label style="position: fixed; inset: 0"><textarea style="margin: 100px">Hello</textarea></label>'
      addEventListener('contextmenu', (event) => { globalThis.wasKept = event.defaultPrevented })
    }`,
  )
  // The field starts 100 pixels from the edges, so 110 hits the field itself and 50 only the label
  // around it.
  for (const at of [110, 50]) {
    // The block keeps `field` local, so the second round can declare it again. After `blur` the
    // text stays selected without focus, and the menu has to find its field all the same.
    await inPage(
      window,
      `{
      const field = document.querySelector('textarea')
      field.value = 'Hello'
      field.select()
      field.blur()
    }`,
    )
    const press = { x: at, y: at, button: 'right', clickCount: 1 }
    await devtools.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...press })
    await devtools.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...press })
    for (const key of ['ArrowDown', 'Enter']) await devtools.send('Input.dispatchKeyEvent', { type: 'keyDown', key }) // Cut
    await until(() => inPage(window, `document.querySelector('textarea').value === ''`))
  }
  assert.equal(await inPage(window, 'wasKept'), true)
})

test('a page can still save what it knows when the app ends', async () => {
  const window = await windows.openLoaded()
  await inPage(window, `addEventListener('pagehide', () => tarvio.openExternal('last words'))`)
  const savedAfterClosing: boolean[] = []
  // Notes at the moment of the request whether the window had already gone. If no request came,
  // the first entry is undefined, which fails the strict comparison too.
  answer = () => savedAfterClosing.push(window.gone)
  await windows.closeAll()
  assert.equal(savedAfterClosing[0], false)
})

test('a browser that is still starting ends with the app', async () => {
  // Ends the running browser first, so that `expect` has to start another, which the next call
  // then meets halfway.
  await windows.closeAll()
  windows.expect({ title: 'Tarvio', background: '#f5f3ef' })
  await windows.closeAll()
  // Matches whole command lines that name the test folder; no output means that no such process is
  // left.
  const { stdout } = spawnSync('pgrep', ['-f', `remote-debugging-pipe.*${windows.folder}`], { encoding: 'utf8' })
  assert.equal(stdout, '')
})
