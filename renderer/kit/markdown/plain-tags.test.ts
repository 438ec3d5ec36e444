/*
 * Runs `drawPlainTags` over small trees and writes them back as one string: `{sub 2}` became an
 * element, `<sub>` is still raw.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ElementContent } from 'hast'
import { drawPlainTags } from './plain-tags.ts'

/**
 * The group in the pattern makes `split` keep the tags themselves.
 */
const read = (text: string) =>
  text.split(/(<[^>]*>)/).map((value): ElementContent => ({ type: value.startsWith('<') ? 'raw' : 'text', value }))
const write = (children: ElementContent[]): string =>
  children
    .map((child) =>
      child.type === 'element' ? `{${child.tagName} ${write(child.children)}}` : 'value' in child && child.value,
    )
    .join('')

/**
 * `</b>` closes nothing while `sub` is the innermost open tag, and a tag with attributes does not
 * match.
 */
const texts = {
  'one<br>two<BR />three': 'one{br }two{br }three',
  'H<sub>2</sub>O, <b>x<sup>2</sup></b>': 'H{sub 2}O, {b x{sup 2}}',
  '<sub>open, </b> and <b onclick="x">b</b>': '<sub>open, </b> and <b onclick="x">b</b>',
  '<script>a</script><img src=x>': '<script>a</script><img src=x>',
}
for (const [text, drawn] of Object.entries(texts)) {
  test(`${text} is drawn as ${drawn}`, () => assert.equal(write(drawPlainTags(read(text))), drawn))
}
