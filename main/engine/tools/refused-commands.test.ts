/*
 * Runs the check over commands that must be refused and over look-alikes that must pass. The
 * command is also the assertion message, so a failure names it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isRefusedCommand } from './refused-commands.ts'

const refused = [
  'rm -rf /',
  'rm -rf /tmp/x',
  'cd /tmp && rm -fr ~',
  'rm -r -f /',
  'rm -Rvf /',
  'rm --recursive --force /',
  'rm --rec -f -- /',
  'rm / -rf',
  'rm "-rf" "/"',
  'rm -rf \\\n  /',
  '/bin/rm  -rf *',
  'rm -rf ./*',
  'rm -rf "$HOME"/Documents',
  `rm -rf $\{HOME}`,
  'SUDO rm x',
  'mkfs.ext4 /dev/sda1',
  'dd if=/dev/zero of=x',
  'ls 2>/dev/null',
  'format C:',
]
/**
 * Each comes close to a refusal: $HOMEWORK begins like $HOME, -f and -r belong to two commands,
 * and an absolute path stands on the line after a relative folder.
 */
const allowed = [
  'rm -rf ./build',
  'rm -rf $HOMEWORK',
  'rm -rf build\n/usr/bin/make',
  'rm -r /tmp/x',
  'rm -f /tmp/x; ls -r',
  'rm --restart -f /tmp/x',
  'farm -rf /',
  'git commit -m "rm the -r and -f flags of /bin/x"',
  'ls > out.txt',
]

test('commands that could destroy the system are refused, in every spelling, and no others', () => {
  for (const command of refused) assert.equal(isRefusedCommand(command), true, command)
  for (const command of allowed) assert.equal(isRefusedCommand(command), false, command)
})
