/*
 * Guards the two colour themes: they must have the same keys, and chosen pairs of text and ground
 * must differ enough in brightness. Each pair becomes a test of its own that tries both themes, so
 * a failure names the pair, and its message the colours and the ratio reached.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type ColorTokens, darkColors, lightColors } from './design-tokens.ts'

// Comparing the key lists as arrays makes the order count too, which comparing the objects would
// not.
test('both themes name the same colours in the same order', () => {
  assert.deepEqual(Object.keys(lightColors), Object.keys(darkColors))
})

type Token = keyof ColorTokens
const leastContrast: { text: Token; ground: Token; ratio: number }[] = [
  { text: 'textPrimary', ground: 'containerBg', ratio: 6.8 },
  { text: 'textSecondary', ground: 'containerBg', ratio: 6.8 },
  { text: 'textPrimary', ground: 'surfacePrimary', ratio: 6.8 },
  { text: 'textPrimary', ground: 'popoverBg', ratio: 6.8 },
  { text: 'userBubbleText', ground: 'userBubble', ratio: 6.8 },
  { text: 'textOnAccent', ground: 'accent', ratio: 6.8 },
  { text: 'textOnAccent', ground: 'sendHover', ratio: 6.8 },
  { text: 'accent', ground: 'containerBg', ratio: 10 },
  { text: 'placeholder', ground: 'inputPillBg', ratio: 4.5 },
  { text: 'placeholder', ground: 'containerBg', ratio: 4.5 },
  { text: 'textTertiary', ground: 'containerBg', ratio: 3 },
]
for (const { text, ground, ratio } of leastContrast) {
  test(`${text} can be read on ${ground}`, () => {
    for (const colors of [darkColors, lightColors]) {
      const reached = contrast(colors[text], colors[ground])
      assert.ok(reached >= ratio, `${colors[text]} on ${colors[ground]} reaches ${reached.toFixed(2)}:1`)
    }
  })
}

/**
 * Sorting makes the order of the arguments irrelevant. Black and white give (1 + 0.05) / (0 +
 * 0.05) = 21, two equal colours give 1.
 */
function contrast(one: string, other: string): number {
  const [darker, lighter] = [luminance(one), luminance(other)].sort((a, b) => a - b)
  return (lighter! + 0.05) / (darker! + 0.05)
}

/** Relative luminance as the Web Content Accessibility Guidelines define it. */
function luminance(color: string): number {
  // Expects `#rrggbb`. A form such as `rgba(…)` yields NaN, which fails the comparison and so the
  // test.
  const [red, green, blue] = [1, 3, 5].map((start) => {
    const share = Number.parseInt(color.slice(start, start + 2), 16) / 255
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
  })
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!
}
