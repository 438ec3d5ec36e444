/*
 * Runs the store's marketplace actions against prepared bridge answers and checks the state that
 * they leave behind. The helper opens a store with default answers, which a test can override at
 * the start or replace later through the link. Several tests call an action without awaiting it at
 * once, to see the state while the answer is still pending.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { MarketplaceItem } from '../../../window-bridge/marketplace.ts'
import { openOverlay } from './session-fixture.ts'

/**
 * The install name equals the id, so the keys of the states can be read as names too. The cast
 * allows the fields that these tests do not need to be left out.
 */
const item = (id: string, isSkillMd = true) =>
  ({ id, installName: id, marketplace: 'Night', isSkillMd, repo: 'a/b', sourcePath: '' }) as MarketplaceItem

function openMarketplace(answers: Record<string, unknown> = {}) {
  const catalog = { plugins: [item('pdf'), item('plugin', false), item('skill')], error: null }
  return openOverlay({
    'tarvio:likes-get-all': { likes: {} },
    'tarvio:marketplace-fetch': catalog,
    'tarvio:marketplace-installed': ['PDF', 'plugin@night', 'skill@night'],
    ...answers,
  })
}

test('the marketplace knows what is installed, by the names that each kind of item has', async () => {
  const { store } = openMarketplace()
  await store.getState().loadMarketplace()
  // "PDF" matches pdf because case is ignored, and "plugin@night" matches the plugin from "Night".
  // The skill is listed only as "skill@night", a form that does not count for a SKILL.md item.
  assert.deepEqual(store.getState().marketplacePluginStates, {
    pdf: 'installed',
    plugin: 'installed',
    skill: 'not_installed',
  })
})

const outcomes = [
  { rule: 'nothing to show is an error', answer: { plugins: [], error: 'No network' }, error: 'No network' },
  { rule: 'a part of the list is none', answer: { plugins: [item('pdf')], error: 'One source failed' }, error: null },
]
test('a load ends, however it goes', async () => {
  for (const { rule, answer, error } of outcomes) {
    const { store } = openMarketplace({ 'tarvio:marketplace-fetch': answer })
    await store.getState().loadMarketplace()
    const { marketplaceLoading, marketplaceError } = store.getState()
    assert.deepEqual([marketplaceLoading, marketplaceError], [false, error], rule)
  }
  const { store, link } = openMarketplace()
  // Here the catalog arrives and only the second request of the load fails; the loading flag must
  // fall all the same.
  link.answer('tarvio:marketplace-installed', () => {
    throw new Error('Gone')
  })
  await store.getState().loadMarketplace()
  assert.partialDeepStrictEqual(store.getState(), { marketplaceLoading: false, marketplaceError: 'Gone' })
})

test('an item shows how its installation went, and a removal that failed says why', async () => {
  const { store, link } = openMarketplace({ 'tarvio:marketplace-install': { ok: false, error: 'No SKILL.md' } })
  const { installMarketplacePlugin, uninstallMarketplacePlugin } = store.getState()
  const state = () => store.getState().marketplacePluginStates['new']
  const failure = () => store.getState().marketplaceFailures['new']
  const installing = installMarketplacePlugin(item('new'))
  // Checked before the await: the state has to change in the same call, not with the answer.
  assert.equal(state(), 'installing')
  await installing
  assert.deepEqual([state(), failure()], ['failed', 'No SKILL.md'])
  link.answer('tarvio:marketplace-install', () => ({ ok: true }))
  await installMarketplacePlugin(item('new'))
  // The catalog was never loaded in this test, so the list of names began empty and holds just
  // this one.
  assert.deepEqual([state(), store.getState().marketplaceInstalledNames], ['installed', ['new']])
  link.answer('tarvio:marketplace-uninstall', () => ({ ok: false, error: 'In use' }))
  await uninstallMarketplacePlugin(item('new'))
  // A failed removal leaves the item installed and only adds the reason.
  assert.deepEqual([state(), failure()], ['installed', 'In use'])
})

test('items that are installed under one name come and go together, or one would be written over the other', async () => {
  // Another id with the install name "pdf", so both items stand for the same installed thing.
  const twin = { ...item('pdf'), id: 'twin' }
  const { store } = openMarketplace({
    'tarvio:marketplace-fetch': { plugins: [item('pdf'), twin], error: null },
    'tarvio:marketplace-installed': [],
    'tarvio:marketplace-install': { ok: true },
    'tarvio:marketplace-uninstall': { ok: true },
  })
  const { loadMarketplace, installMarketplacePlugin, uninstallMarketplacePlugin } = store.getState()
  await loadMarketplace()
  await installMarketplacePlugin(item('pdf'))
  assert.deepEqual(store.getState().marketplacePluginStates, { pdf: 'installed', twin: 'installed' })
  // Removed through the twin, although the other item was the one installed: either must reset
  // both.
  await uninstallMarketplacePlugin(twin)
  assert.deepEqual(store.getState().marketplacePluginStates, { pdf: 'not_installed', twin: 'not_installed' })
})

test('an item is still being installed when the list is loaded anew', async () => {
  const { store, link } = openMarketplace()
  // A promise that the test resolves itself keeps the installation pending for as long as the load
  // takes.
  const { promise, resolve } = Promise.withResolvers<unknown>()
  link.answer('tarvio:marketplace-install', () => promise)
  const installing = store.getState().installMarketplacePlugin(item('skill'))
  await store.getState().loadMarketplace()
  const state = () => store.getState().marketplacePluginStates['skill']
  // The installed names hold only "skill@night", so without the carried-over state the load would
  // show this item as not installed.
  assert.equal(state(), 'installing')
  resolve({ ok: true })
  await installing
  assert.equal(state(), 'installed')
})

test('a like shows at once, and goes back when it was not kept', async () => {
  const { store, link } = openMarketplace({ 'tarvio:likes-toggle': { liked: true, count: 42 } })
  const like = () => store.getState().likes['pdf']
  const liking = store.getState().toggleLike('pdf')
  // The expected count is a local guess, 0 + 1, until the bridge answers with 42. The comparison
  // is partial because each like also carries the time of its change.
  assert.partialDeepStrictEqual(like(), { liked: true, count: 1 })
  await liking
  assert.partialDeepStrictEqual(like(), { liked: true, count: 42 })
  link.answer('tarvio:likes-toggle', () => {
    throw new Error('Gone')
  })
  // The guess in between is not liked with 41; the failure brings back the 42 from before.
  await store.getState().toggleLike('pdf')
  assert.partialDeepStrictEqual(like(), { liked: true, count: 42 })
})
