/*
 * Checks how the icon modules work together: names are turned into keys, keys find pictures in a
 * map, and texts and agents are turned into lists of services. The tests of lookup share one seed
 * map, which is never written to after it is built. The last test runs the store of built-in
 * pictures with a counting `createObjectURL`, so that repeated work would show in the addresses.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { prettifyLabel } from '../../../window-bridge/connector-catalog.ts'
import type { ConnectorState } from '../../../window-bridge/connectors.ts'
import {
  getDeliveryActivityIcons,
  getFallbackAgentConnectorIds,
  inferIconsFromText,
  picturesOfConnector,
} from './activity-icons.ts'
import { createSeedIconCache, getConnectorIcon, withIconsOfApps } from './icon-cache.ts'
import { connectorIconKeys } from './icon-keys.ts'
import { createIconSources } from './icon-sources.ts'

/**
 * The second record has to win over the first, both under the same slug (`slack`) and under
 * another name of the same service (`google_sheets` against `gsheets`). No lookup below may give
 * `old`.
 */
const seed = createSeedIconCache(
  { slack: 'old', google_sheets: 'old', monday: 'monday.svg', twitter: 'x.svg', zoho_crm: 'zoho.svg' },
  { slack: 'slack.png', gsheets: 'sheets.png', github: 'github.svg', gmail: 'gmail.png' },
)

test('a service is found by whatever it is called', () => {
  // `pd:slack_v2` loses its prefix and then its version, which leaves `slack`. An empty slug
  // yields no keys at all, so it ends at null just as the unlisted `stripe` does.
  const found = {
    'pd:slack_v2': 'slack.png',
    'Google Sheets': 'sheets.png',
    'pd:google_sheets_oauth': 'sheets.png',
    github_api_key: 'github.svg',
    x: 'x.svg',
    zoho: 'zoho.svg',
    'Monday.com': 'monday.svg',
    stripe: null,
    '': null,
  }
  for (const [slug, icon] of Object.entries(found)) assert.equal(getConnectorIcon(slug, seed), icon, slug)
  // The order counts, since a lookup takes the first key that has a picture. A repeated key keeps
  // its first place, which is why `pd:slack_v2` stands at the front and not again before
  // `pd:slack`.
  assert.deepEqual(connectorIconKeys('pd:Slack_v2'), ['pd:slack_v2', 'slack_v2', 'slack', 'pd:slack'])
  assert.equal(
    connectorIconKeys('github_api_key').join(' '),
    'github_api_key github pd:github_api_key pd:github github_api pd:github_api',
  )
})

test("the apps' own icons come before those that the pages brought, if they have any", () => {
  // GitHub comes without `img_src`, and an empty address is not stored, so the picture of the seed
  // must survive.
  const icons = withIconsOfApps(seed, [
    { name_slug: 'gmail', name: 'Gmail', img_src: 'https://a/gmail' },
    { name_slug: 'github', name: 'GitHub' },
  ])
  const found = ['google_gmail', 'github'].map((slug) => getConnectorIcon(slug, icons))
  assert.deepEqual(found, ['https://a/gmail', 'github.svg'])
  // The apps were written into a copy, so the seed still gives its own picture.
  assert.equal(getConnectorIcon('gmail', seed), 'gmail.png')
  const connectors = [{ id: 'pd:gmail', iconUrl: 'https://b/own' } as ConnectorState]
  const pictures = picturesOfConnector('gmail', { connectors, builtIn: { gmail: 'gmail.png' }, icons }).filter(Boolean)
  assert.deepEqual(pictures.slice(0, 3), ['gmail.png', 'https://a/gmail', 'https://b/own'])
})

test('a text names the services that it is about', () => {
  // Only whole words count: `slack_bot`, `calendars` and `GoogleAds` name nothing, while two
  // spaces within `Google  Ads` do no harm. The ids need not follow the order of the text, as the
  // first case shows.
  const cases = {
    'Tell Slack, then slack again, then Gmail': 'gmail slack',
    'slack_bot, calendars, GoogleAds and go-high-level': '',
    'Google  Ads, go high level, a test drive and linear algebra': 'drive linear google_ads pd:highlevel',
    'Adwords. Source: [here](https://a.b)': 'google_ads web:content',
  }
  for (const [text, ids] of Object.entries(cases)) {
    // An icon that belongs to no connector is compared by its key, as `web:content` is.
    const found = inferIconsFromText(text).map(({ connectorId, key }) => connectorId ?? key)
    assert.equal(found.join(' '), ids, text)
  }
  assert.equal(prettifyLabel('pd:youtube_analytics'), 'Youtube Analytics')
})

test("a delivery shows its own services, those it writes about and its agent's", () => {
  // The label `Own` differs from what the id would give, so the result shows that Notion, named
  // again by the title and by the agent, is not added twice. Seven icons come out, and `f` is left
  // over.
  const own = { key: 'connector:notion', kind: 'connector', label: 'Own', connectorId: 'notion' } as const
  const ofAgent = ['notion', 'a', 'b', 'c', 'd', 'e', 'f']
  const icons = getDeliveryActivityIcons({ activityIcons: [own], title: 'Notion and GitHub' }, ofAgent)
  assert.equal(icons.map(({ label }) => label).join(' '), 'Own Github A B C D E')

  const agent = { name: 'Ann', role: 'Writes', goal: 'Answers on Telegram' }
  assert.deepEqual(getFallbackAgentConnectorIds(agent), ['pd:telegram'])
  // Connectors that are set replace the guess from the agent's texts: Telegram is gone, the id is
  // trimmed and the blank one dropped.
  assert.deepEqual(getFallbackAgentConnectorIds({ ...agent, connectors: [' gmail ', ''] }), ['gmail'])
})

test('a picture written out in its address becomes a file of the page, once', async () => {
  // The four bytes of the signature and one more, which gives the size of 5 checked at the end.
  const png = `data:image/png;base64,${Buffer.from([137, 80, 78, 71, 1]).toString('base64')}`
  const made: Blob[] = []
  // `push` returns the new length, so the first file is `blob:1` and a needless second one would
  // be `blob:2`.
  const createObjectURL = (picture: Blob) => `blob:${made.push(picture)}`
  const useIconSources = createIconSources({ pictures: { gmail: png, notion: 'data:,<svg' }, fetch, createObjectURL })
  const { normalize } = useIconSources.getState()
  // Both calls for `gmail` run at once and must share one promise. `notion` is no PNG and keeps
  // its address, and `pd:stripe` has no picture to turn.
  await Promise.all(['gmail', 'gmail', 'notion', 'pd:stripe'].map(normalize))
  assert.deepEqual(useIconSources.getState().sources, { gmail: 'blob:1', notion: 'data:,<svg' })
  assert.equal(made[0]!.size, 5)
})
