/*
 * Covers the store of browser patterns together with the domain rule that its keys rest on. The
 * tests of the store write through the real memory service of a fixture and move its clock by
 * hand, because confirmation times decide both the order of the list and which patterns are
 * dropped.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { addBrowserDomainPattern, listBrowserDomainPatterns } from './browser-domain-patterns.ts'
import { createTestMemories } from './memory-fixture.ts'
import { normalizeRegistrableDomain } from './registrable-domain.ts'

/**
 * A host under github.io counts as a domain of its own, while a bare suffix such as co.uk has no
 * owner and gives null.
 */
const domains: [address: string, domain: string | null][] = [
  ['https://Shop.Example.CO.UK/basket', 'example.co.uk'],
  ['example.com.', 'example.com'],
  ['https://ann.github.io', 'ann.github.io'],
  ['ftp://example.com', null],
  ['http://localhost:3000', null],
  ['http://192.168.1.1', null],
  ['co.uk', null],
  [' ', null],
]
test('an address belongs to the domain that somebody registered', () => {
  for (const [address, domain] of domains) assert.equal(normalizeRegistrableDomain(address), domain, address)
})

test('a pattern is confirmed in place, unless a new version is wanted', (t) => {
  const { service, clock } = createTestMemories(t)
  const add = (description: string, more = {}) =>
    addBrowserDomainPattern(service, {
      orgId: ' My Org! ',
      domain: 'www.example.com',
      taskType: '',
      description,
      ...more,
    })
  add('click Next', { confidence: 'high', sampleTaskId: 't1' })
  clock.now += 1
  const confirmed = add('click Next twice')
  assert.partialDeepStrictEqual(confirmed, { version: 1, confidence: 'high', description: 'click Next twice' })
  assert.deepEqual(confirmed.evidence, { successful_tasks: 2, last_confirmed_at: clock.now, sample_task_id: 't1' })
  add('use the search field', { appendNewVersion: true })
  // The hyphen survives normalization, so this is a different task from the default "browser_task"
  // and starts at version 1.
  add('another kind of task', { taskType: 'browser-task' })

  const keys = service.list('user', 'user').map(({ key }) => key)
  const prefix = 'browser-domain-pattern:my_org:example.com'
  assert.deepEqual(keys, [`${prefix}:browser-task:v1`, `${prefix}:browser_task:v2`, `${prefix}:browser_task:v1`])
  // All three were confirmed at the same clock time, so the version decides the order.
  assert.deepEqual(
    listBrowserDomainPatterns(service, 'my org', 'example.com').map(({ version }) => version),
    [2, 1, 1],
  )
})

test('of more than fifty patterns the least certain and then the oldest go', (t) => {
  const { service, clock } = createTestMemories(t)
  for (let number = 0; number < 52; number++) {
    clock.now++
    const confidence = number === 0 ? 'high' : 'low'
    addBrowserDomainPattern(service, { domain: 'example.com', taskType: `t${number}`, description: '', confidence })
  }
  // The limit of 99 shows that 50 is what remains stored, not what the list cuts off. t0 is the
  // oldest but stays for its high confidence.
  const tasks = listBrowserDomainPatterns(service, '', 'example.com', { limit: 99 }).map(({ task_type }) => task_type)
  assert.equal(tasks.length, 50)
  assert.ok(tasks.includes('t0') && !tasks.includes('t1') && !tasks.includes('t2') && tasks.includes('t3'))
})
