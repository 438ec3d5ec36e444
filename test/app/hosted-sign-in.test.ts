import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startHostedService } from '../fakes/hosted-service.ts'
import { DEVTOOLS_PORT, findWindow } from './app-window.ts'
import { Device } from './device.ts'

test("a hosted service's user manages their account in pop-ups that the transparent window takes clicks for", async (t) => {
  const service = await startHostedService()
  t.after(() => service.stop())
  const device = new Device(t)
  device.signIn()
  device.launch([], { TARVIO_WORKER_URL: service.base, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
  const overlay = await findWindow(t, '/')
  await device.waitForLog('machine token minted') // before, the app knows only the account of this computer
  const profile = overlay.getByRole('dialog').filter({ hasText: 'Profile details' })

  // The second round shows that the dialog is marked again after it has been closed once.
  for (const time of ['first', 'second']) {
    await overlay.getByRole('button', { name: 'Menu' }).click()
    await overlay.getByTitle('Manage account').click()
    await profile.getByText('Update profile').click()
    await profile.getByLabel('First name').fill('Augusta')
    // Both attributes must be on the dialog element itself; on a parent or child they would not
    // count.
    const isHitArea = await profile.evaluate((dialog) => dialog.matches('[data-tarvio-hitbox][data-no-drag]'))
    assert.ok(isHitArea, `${time} opening`)
    await overlay.keyboard.press('Escape')
    await profile.waitFor({ state: 'hidden' })
  }
  assert.deepEqual(service.unexpected, [])
})
