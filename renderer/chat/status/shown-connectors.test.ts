/*
 * Checks which names the status bar shows, in which order, and how many it only counts.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ConnectorState } from '../../../window-bridge/connectors.ts'
import { shownConnectors } from './shown-connectors.ts'

/**
 * The states carry no display name, so the name of a "pd:" connector must come from its id.
 */
const connected = (...ids: string[]) => ids.map((id) => ({ id, connected: true }) as ConnectorState)

test('the status bar shows six connected services and counts the rest, or what could be connected', () => {
  const cases: [states: ConnectorState[], shown: string, more: number][] = [
    [[], 'Gmail Calendar Drive Classroom', 0],
    [connected('pd:microsoft_teams', 'custom:mine', 'slack', 'gmail'), 'Gmail Slack Microsoft Teams', 0],
    [
      connected('pd:zoom', 'gmail', 'drive', 'slack', 'notion', 'github', 'linear'),
      'Gmail Drive Slack Notion GitHub Linear',
      1,
    ],
  ]
  // In the second case Gmail precedes Slack although it was passed last, because catalog order
  // wins, and "custom:mine" is left out.
  for (const [states, shown, more] of cases) {
    const { visible, more: counted } = shownConnectors(states)
    assert.deepEqual([visible.map(({ name }) => name).join(' '), counted], [shown, more])
  }
})
