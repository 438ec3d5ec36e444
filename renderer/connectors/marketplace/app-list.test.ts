/*
 * Checks which apps the marketplace lists and how it orders and splits them, using small made-up
 * apps.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PipedreamApp } from '../../../window-bridge/connectors.ts'
import { arrangeApps, listMarketplaceApps, splitPopular, withMoreApps } from './app-list.ts'

const app = (name: string, name_slug = name.toLowerCase()): PipedreamApp => ({ name_slug, name })
const names = (apps: PipedreamApp[]) => apps.map(({ name }) => name).join(', ')
/**
 * A star at the end of a name marks a connected app in these tests.
 */
const isConnected = ({ name }: PipedreamApp) => name.endsWith('*')

test('without a list of Pipedream the marketplace shows the apps that it knows', () => {
  const { popular, others } = splitPopular(arrangeApps(listMarketplaceApps([]), '', isConnected))
  // Both this count and the four others below come from `known-apps.ts` and change with its lists.
  assert.equal(popular.length, 49)
  assert.equal(names(popular.slice(0, 3)), 'Gmail, Google Sheets, Google Drive')
  assert.equal(names(others), 'WhatsApp, X (Twitter), Facebook, Instagram')
})

test('what Tarvio does itself is not listed, and no app twice', () => {
  const apps = listMarketplaceApps([app('Slack'), app('Claude'), app('Telegram')])
  assert.equal(names(apps), 'Slack')
  // The very same array must come back when nothing is new, not an equal copy.
  assert.equal(withMoreApps(apps, [app('Slack'), app('OpenAI')]), apps)
  assert.equal(names(withMoreApps(apps, [app('Trello'), app('Slack')])), 'Slack, Trello')
})

test('a search puts first what is connected, then the nearest names', () => {
  const apps = ['My Google', 'Googly', 'Google Ads', 'Google', 'Google Maps*', 'Big Google*', 'Slack'].map((name) =>
    app(name),
  )
  // The ranks are 1, 2, 3, 4, 5 and 5: a connected app starts at 0, any other at 3, plus 0 to 2
  // for the fit. Sheets is found by its slug alone, and `Googly` does not contain the query.
  const found = arrangeApps([...apps, app('Sheets', 'google_sheets')], ' GOOGLE ', isConnected)
  assert.equal(names(found), 'Google Maps*, Big Google*, Google, Google Ads, My Google, Sheets')
  // Without a query names are not compared, so the given order stays within each half.
  assert.equal(names(arrangeApps(apps, ' ', isConnected).slice(0, 3)), 'Google Maps*, Big Google*, My Google')
})

test('of two apps with one popular name the connected one stands among the popular ones', () => {
  const apps = arrangeApps([app('Slack', 'slack'), app('SLACK', 'slack_v2')], '', ({ name }) => name === 'SLACK')
  const { popular, others } = splitPopular(apps)
  assert.deepEqual([names(popular), names(others)], ['SLACK', 'Slack'])
})
