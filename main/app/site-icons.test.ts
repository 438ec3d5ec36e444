/*
 * Checks that hosts of the user's own network are told apart from public ones, and that an icon
 * address names a site's host and nothing else of its address.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isOnPrivateHost, siteIconAddress } from './site-icons.ts'

test("hosts in the user's own network are known as such, however they are written", () => {
  const ownHosts = [
    'localhost',
    '127.1',
    '0x7f000001',
    '10.2.3.4',
    '172.31.0.1',
    '192.168.1.9',
    '[::1]',
    '[fd00::1]',
    '[::ffff:10.0.0.1]',
    'nas',
    'llm.local',
    'llm.lan.',
  ]
  const publicHosts = ['api.example.com', '172.32.0.1', '8.8.8.8', '[2606:4700::1]', 'local.example.com']
  for (const host of ownHosts) assert.equal(isOnPrivateHost(`http://${host}:8080/v1`), true, host)
  for (const host of publicHosts) assert.equal(isOnPrivateHost(`https://${host}/v1`), false, host)
})

test('the icon of a site is asked for by its host name alone', () => {
  const icon = siteIconAddress('https://api.example.com/secret-path?key=1')
  assert.equal(icon, 'https://www.google.com/s2/favicons?domain=api.example.com&sz=64')
  assert.equal(siteIconAddress('no address'), null)
})
