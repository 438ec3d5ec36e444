/*
 * Checks how the command line is read, with two tables and one test for each row.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readFlagValue, readRunMode } from './run-mode.ts'

/**
 * In rows with several flags the winner stands last, so taking the first one on the command line
 * would fail. A flag must match a whole argument, which is why `--tarvio-headless-please` still
 * means desktop.
 */
const runModes = [
  { flags: '', mode: 'desktop' },
  { flags: 'tarvio://auth-callback?code=1', mode: 'desktop' },
  { flags: '--tarvio-headless-please', mode: 'desktop' },
  { flags: '--tarvio-headless', mode: 'headless' },
  { flags: '--tarvio-headless --tarvio-vault-mcp', mode: 'vault-mcp' },
  { flags: '--tarvio-cli --tarvio-vault-mcp --tarvio-cua-mcp', mode: 'cua-mcp' },
  { flags: '--tarvio-cua-mcp --tarvio-capabilities-mcp --tarvio-connectors-mcp', mode: 'connectors-mcp' },
  { flags: '--tarvio-connectors-mcp --chrome-native-host', mode: 'native-host' },
]

for (const { flags, mode } of runModes) {
  test(`"${flags}" runs as ${mode}`, () => {
    assert.equal(readRunMode(['node', 'index.ts', ...flags.split(' ')]), mode)
  })
}

/**
 * In the last row the flag is absent: `indexOf` gives -1, and -1 + 1 would pick `/data` at index 0
 * if nothing checked for the flag first.
 */
const flagValues = [
  { args: ['--tarvio-user-data', '/data'], value: '/data' },
  { args: ['--tarvio-user-data'], value: null },
  { args: ['--tarvio-user-data', '--tarvio-headless'], value: null },
  { args: ['/data'], value: null },
]

for (const { args, value } of flagValues) {
  test(`the user-data folder in "${args.join(' ')}" is ${value}`, () => {
    assert.equal(readFlagValue(args, '--tarvio-user-data'), value)
  })
}
