/*
 * Checks that a request with the patient dispatcher still reaches a local server directly after a
 * proxy has been set for the process.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { goThroughProxy } from '../../../desktop/user-proxy.ts'
import { json, startOutside } from '../../../test/fakes/outside.ts'
import { patientDispatcher } from './patient-dispatcher.ts'

test('a model on this computer is asked for a whole answer without the proxy of the user', async (t) => {
  const model = await startOutside()
  model.on('GET model', json('own'))
  const environment = { ...process.env }
  t.after(() => {
    // Object.assign cannot remove a name that was absent at the start, so these are deleted before
    // the copy is put back.
    for (const name of ['http_proxy', 'no_proxy', 'NO_PROXY']) delete process.env[name]
    Object.assign(process.env, environment)
    goThroughProxy({})
    model.stop()
  })
  patientDispatcher() // one from before
  // Port 1 stands for a proxy that cannot answer: a request sent through it would fail.
  process.env['http_proxy'] = 'http://127.0.0.1:1'
  goThroughProxy(process.env)
  const answer = await fetch(`${model.base}/model`, patientDispatcher() as RequestInit)
  assert.equal(await answer.json(), 'own')
})
