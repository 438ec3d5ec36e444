/*
 * Checks that menu entries are parsed into the right commands, that hidden ones give null, and
 * that a search picks the right application.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findDesktopApp, parseDesktopEntry } from './desktop-entries.ts'

/**
 * The action's Exec comes after the main section, so a parser that read on would return "other" as
 * the command.
 */
const entry = (fields: string) =>
  `# written by hand\n[Desktop Entry]\nType=Application\n${fields}\n[Desktop Action New]\nExec=other`

/**
 * An escaped space is decoded before the words are split, so only quotes keep a path with spaces
 * whole.
 */
const commands = [
  { exec: 'mousepad %F', command: ['mousepad'] },
  { exec: '/opt/My\\sApps/run --new', command: ['/opt/My', 'Apps/run', '--new'] },
  { exec: '"/opt/My Apps/run" "a \\\\"b\\\\"" 100%% %u', command: ['/opt/My Apps/run', 'a "b"', '100%'] },
]
for (const { exec, command } of commands) {
  test(`the command "${exec}" is started as ${JSON.stringify(command)}`, () => {
    assert.deepEqual(parseDesktopEntry(entry(`Name=Editor\nExec=${exec}`), 'editor.desktop')?.command, command)
  })
}

test('an application is found by any of its names, and not when the menu hides it', () => {
  const editor = parseDesktopEntry(
    entry('Name=Mousepad\nName[de]=Notizzettel\nGenericName=Text Editor\nExec=mousepad'),
    'a',
  )!
  const settings = parseDesktopEntry(entry('Name=Text Editor Settings\nExec=mousepad-settings'), 'b')!
  // Settings comes first in the list, yet "text editor" finds Mousepad: a complete GenericName
  // outranks the mere beginning of a name.
  const found = ['text editor', 'notizzettel', 'Mouse', 'settings', 'Safari', ' '].map(
    (name) => findDesktopApp([settings, editor], name)?.name,
  )
  assert.deepEqual(found, ['Mousepad', 'Mousepad', 'Mousepad', 'Text Editor Settings', undefined, undefined])
  assert.equal(parseDesktopEntry(entry('Name=Helper\nExec=helper\nNoDisplay=true'), 'c'), null)
})
