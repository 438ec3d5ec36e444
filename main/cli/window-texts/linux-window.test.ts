import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ElementState } from '../../computer-use/linux/accessibility-bus.ts'
import { readElements } from './linux-window.ts'

type Element = {
  role?: string
  label?: string
  value?: string
  isActive?: boolean
  isHidden?: boolean
  children?: Element[]
}

/** Each element's path leads to it from the programs down. */
function desktopWith(programs: Element[]) {
  const statesOf = ({ isActive, isHidden }: Element): Set<ElementState> =>
    new Set([...(isActive ? (['active'] as const) : []), ...(isHidden ? [] : (['showing'] as const))])
  const find = (path: string) =>
    path.split('/').reduce<Element>((element, at) => element.children![Number(at)]!, { children: programs })
  const childrenOf = (path: string) =>
    (find(path).children ?? []).map((_, at) => ({ program: 'app', path: `${path}/${at}` }))
  return {
    listPrograms: async () => programs.map((_, at) => ({ program: 'app', path: String(at) })),
    listChildren: async ({ path }: { path: string }) => childrenOf(path),
    readPid: async ({ path }: { path: string }) => Number(path) + 100,
    readRole: async ({ path }: { path: string }) => find(path).role ?? 'panel',
    readLabel: async ({ path }: { path: string }) => find(path).label ?? '',
    readValue: async ({ path }: { path: string }) => find(path).value ?? '',
    readStates: async ({ path }: { path: string }) => statesOf(find(path)),
  }
}

test('the front window is told by its labels and values, whatever lies around them, but for passwords', async () => {
  const form: Element[] = [
    { role: 'label', label: 'Town', value: 'Town' },
    { role: 'text', value: 'Paris' },
    { role: 'password text', label: 'Password', value: 'secret' },
    { role: 'text', value: 'long '.repeat(50) },
  ]
  const window = {
    label: 'Sign in',
    isActive: true,
    children: [{ children: [{ children: form }] }, { label: 'Help', children: [{ label: 'About', isHidden: true }] }],
  }
  const desktop = desktopWith([{ label: 'files' }, { label: 'mail', children: [{ label: 'Inbox' }, window] }])
  const lines = ['Window: Sign in', 'label: Town', 'text = Paris', 'password text: Password', 'panel: Help']
  assert.equal(await readElements(desktop, 'any', 101), lines.join('\n'))
  assert.equal(await readElements(desktop, 'files', 1), 'No windows')
  assert.equal(await readElements(desktop, 'nobody', 1), 'nobody not found')
})
