import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createOrbManifest } from '../../window-bridge/orbs-fixture.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { type Answer, chat } from '../fakes/outside.ts'
import { expectAccessible } from './accessibility.ts'
import { findWindow } from './app-window.ts'
import { openApp } from './open-app.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

/**
 * The form stores a task, the link changes only the hash, and the button in the dialog closes it
 * with the return value 'kept', which then becomes the title of the list. The list is filled from
 * the table whenever the page loads, so a task seen after a restart comes out of the database.
 */
const TODO_PAGE = `<!doctype html><html><head><style>body { color: white }</style></head><body>
<main><form><input name="task" aria-label="Task"><button>Add</button></form><a href="#top">Top</a></main><ul></ul>
<button onclick="document.querySelector('dialog').showModal()">Clear</button>
<dialog onclose="document.querySelector('ul').title = this.returnValue"><form method="dialog"><button value="kept">No</button></form></dialog>
<script>
  document.querySelector('main').addEventListener('click', (event) => event.stopPropagation()) // as the card of a dialog does
  const show = async () => {
    await tarvio.db.exec('CREATE TABLE IF NOT EXISTS tasks (name TEXT)')
    const rows = await tarvio.db.query('SELECT name FROM tasks')
    document.querySelector('ul').innerHTML = rows.map(({ name }) => '<li>' + name + '</li>').join('')
  }
  document.querySelector('form').addEventListener('submit', async (event) => {
    event.preventDefault()
    await tarvio.db.run('INSERT INTO tasks VALUES (?)', [event.target.task.value])
    event.target.reset()
    show()
  })
  show()
</script></body></html>`
/**
 * A style inside an inline SVG holds for the whole document around it. If the icon got into the
 * app's page as it is, this rule would hide the body, and the steps after it would find nothing to
 * click.
 */
const TODO = {
  manifest: createOrbManifest({ id: 'todo', name: 'My todos', permissions: { database: true, screen_access: true } }),
  panel_html: TODO_PAGE,
  icon_svg: '<svg viewBox="0 0 24 24"><style>body { display: none }</style><circle cx="12" cy="12" r="8"/></svg>',
}

/** Asks one question, and writes the orb when told to. */
const model: Answer = (call, response) => {
  // The test types 'Only mine' itself, while 'Build it.' comes from the app. The first gets the
  // READY_TO_GENERATE text, the second the orb as fenced JSON, and all else the question.
  const last = (call.body as { messages: { content: unknown }[] }).messages.at(-1)!.content
  const isTold = last === 'Build it.'
  const isAnswered = last === 'Only mine'
  const reply = isTold ? `\`\`\`json\n${JSON.stringify(TODO)}\n\`\`\`` : 'READY_TO_GENERATE\nA list of your tasks.'
  return chat([isTold || isAnswered ? reply : 'Whose tasks?'])(call, response)
}

test('a template becomes an orb that keeps what is entered, also over a restart', async (t) => {
  const { app, launch, outside, page } = await openApp(t)
  outside.on('POST api.openai.com/v1/chat/completions', model)

  await page.getByRole('button', { name: 'Menu', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Orbs' }).click()
  await page.getByText('No orbs yet').waitFor()
  await expectAccessible(page)
  await page.getByText('Todo List').hover()
  await page.getByRole('button', { name: 'Build' }).first().click()
  await page.getByText('Whose tasks?').waitFor()
  await page.getByRole('textbox').fill('Only mine')
  await page.keyboard.press('Enter')
  const question = page.getByRole('alertdialog', { name: 'Install My todos?' })
  await question.waitFor()
  // Nothing focuses the textbox here, so the words land in it only if the question left the focus
  // where it was.
  await page.keyboard.type('And mine') // whoever was writing writes on
  assert.equal(await page.getByRole('textbox').inputValue(), 'And mine')
  await question.getByRole('button', { name: 'Install' }).click()

  const orb = page.frameLocator('iframe[title="My todos"]')
  const task = orb.getByRole('textbox', { name: 'Task' })
  await task.fill('Water the roses')
  await task.press('Enter')
  await orb.getByRole('listitem').filter({ hasText: 'Water the roses' }).waitFor()
  // The click doesn't bubble beyond main, as the page stops it there, and must still move the orb
  // to its own anchor.
  await orb.getByText('Top').click()
  assert.equal(await orb.locator('body').evaluate('location.hash'), '#top')
  await task.press('F5')
  await orb.getByRole('button', { name: 'Clear' }).click()
  await orb.getByRole('button', { name: 'No' }).click()
  await orb.getByTitle('kept').waitFor()
  // Unlike waitFor, count() reads the list as it stands at this moment.
  assert.equal(await orb.getByRole('listitem').count(), 1, 'neither replaces the orb')
  await orb.locator('body').evaluate("navigator.clipboard.writeText('roses')")
  assert.deepEqual(await page.evaluate(() => tarvio.orbBridge('todo', 'clipboard', 'read', {})), { text: 'roses' })
  // The timer throws after evaluate has returned, so the error is an uncaught one of the orb and
  // doesn't fail this call. The name water is looked up before its argument, hence the message
  // names water and not roses.
  await orb.locator('body').evaluate("setTimeout('water(roses)')")
  await orb.getByText('This orb has a fault: water is not defined').click()
  // Each tick asks the bridge 5000 times, and the ticks go on until the app stops the orb.
  await orb.locator('body').evaluate(`setInterval(() => {
    for (let count = 0; count < 5000; count++) tarvio.theme.current()
  }, 1)`)
  await page.getByText('This orb was stopped').waitFor()
  await page.getByRole('button', { name: 'Close orb' }).click()
  await page.getByText('Keeps notes').waitFor()

  // The first app has to be gone before the next launch, as a second one beside it would end by
  // itself.
  await app.terminate()
  launch()
  const reopened = await findWindow(t, '/')
  await reopened.getByRole('button', { name: 'Menu', exact: true }).click()
  await reopened.getByRole('menuitem', { name: 'Orbs' }).click()
  await reopened.getByRole('button', { name: 'My todos' }).click()
  await reopened.frameLocator('iframe').getByText('Water the roses').waitFor()
})
