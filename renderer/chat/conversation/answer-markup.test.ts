/*
 * Runs `markAnswer` on small hand-built trees and compares the outcome as a string of tags.
 * `element` builds a tree, `show` writes it out, and each row of `marked` gives one of them with
 * the text expected for it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Element, Nodes, Root } from 'hast'
import { markAnswer } from './answer-markup.ts'

const element = (tagName: string, ...children: (Element | string)[]): Element => ({
  type: 'element',
  tagName,
  properties: {},
  children: children.map((child) => (typeof child === 'string' ? { type: 'text', value: child } : child)),
})

/**
 * Properties are not written, and nodes with neither text nor children give an empty string.
 */
function show(node: Nodes): string {
  if (node.type === 'text') return node.value
  if (!('children' in node)) return ''
  const inner = node.children.map(show).join('')
  return node.type === 'element' ? `<${node.tagName}>${inner}</${node.tagName}>` : inner
}

const marked = [
  {
    what: 'a source',
    tree: element('p', 'see [2] and ([1])'),
    shown: '<p>see <cite>[2]</cite> and (<cite>[1]</cite>)</p>',
  },
  { what: 'no source', tree: element('p', 'see [5], item[1]'), shown: '<p>see [5], item[1]</p>' },
  { what: 'code', tree: element('li', element('code', '[1] @ada')), shown: '<li><code>[1] @ada</code></li>' },
  {
    what: 'mentions outside links',
    tree: element('p', 'ask @ada ', element('em', 'in #art [1]'), element('a', '@x')),
    shown: '<p>ask <mark>@ada</mark> <em>in <mark>#art</mark> <cite>[1]</cite></em><a>@x</a></p>',
  },
]
for (const { what, tree, shown } of marked) {
  test(`an answer is marked where it names ${what}`, () => {
    const root: Root = { type: 'root', children: [tree] }
    // With three sources, [1] and [2] are citations and [5] is not; "item[1]" reads as an index,
    // because a letter stands before the bracket.
    markAnswer(root, 3)
    assert.equal(show(root), shown)
  })
}
