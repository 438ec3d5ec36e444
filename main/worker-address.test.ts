/*
 * Checks that the first address named in the environment wins, that a blank one counts as unnamed,
 * that slashes at the end are dropped, and that a built-in local address remains when nothing is
 * named.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { getWorkerBaseUrl } from './worker-address.ts'

const workers = [
  {
    environment: { TARVIO_WORKER_URL: 'https://a.example//', VITE_TARVIO_WORKER_URL: 'https://b.example' },
    address: 'https://a.example',
  },
  {
    environment: { TARVIO_WORKER_URL: ' ', VITE_TARVIO_WORKER_URL: 'https://b.example/base/' },
    address: 'https://b.example/base',
  },
  { environment: {}, address: 'http://127.0.0.1:18790' },
]
for (const { environment, address } of workers) {
  test(`the worker is ${address} with ${JSON.stringify(environment)}`, () => {
    assert.equal(getWorkerBaseUrl(environment), address)
  })
}
