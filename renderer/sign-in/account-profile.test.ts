/*
 * Checks which claims or record fields end up in a profile, and when there is no profile at all.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { getClerkAccountProfile, getClerkAccountProfileFromJwt } from './account-profile.ts'
import { hostedUser, sessionJwt } from './test-kit.ts'

const nothing = { name: null, givenName: null, pictureUrl: null }

/**
 * A missing email is left out of the profile, while the other fields become null. In the last
 * token, sub is no profile field and the blank name counts as missing, so the result is null.
 */
const tokens = [
  { claims: { email: ' ada@example.com ' }, profile: { ...nothing, email: 'ada@example.com' } },
  {
    claims: { given_name: 'Zoë', last_name: 'Li', image_url: 'https://a/b' },
    profile: { name: 'Zoë Li', givenName: 'Zoë', pictureUrl: 'https://a/b' },
  },
  { claims: { sub: 'ada', name: '  ' }, profile: null },
]
for (const { claims, profile } of tokens) {
  test(`a session token with ${JSON.stringify(claims)} tells who the user is`, () => {
    assert.deepEqual(getClerkAccountProfileFromJwt(sessionJwt(claims)), profile)
  })
}

test('a token that is none tells nothing', () => {
  // The last text decodes to valid JSON, but to a list without claims.
  for (const text of ['', 'a', 'a.b.c', `a.${btoa('[]')}.c`]) assert.equal(getClerkAccountProfileFromJwt(text), null)
})

test('a user without a name goes by the user name', () => {
  // Without a primary address, the email comes from the list of addresses.
  const { name, email } = getClerkAccountProfile({ ...hostedUser('ada'), primaryEmailAddress: null })!
  assert.deepEqual([name, email], ['ada', 'ada@example.com'])
})
