/*
 * Compares the colour helpers with exact strings, one test for each pair in a table, and checks
 * the legend's gradient by its samples.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { colorForCommunity, colorWithAlpha, gradientCss, heatmapColor, rgbOf, viridisColor } from './colors.ts'

/**
 * The table covers inputs beyond the ramp, which stop at its end, and communities beyond the 24
 * colours, which wrap: 25 looks like 1.
 */
const colors: [color: string, written: string][] = [
  [viridisColor(0.5), 'rgb(41, 120, 142)'],
  [heatmapColor(0.3), 'rgb(234, 106, 11)'],
  [heatmapColor(2), 'rgb(22, 163, 74)'],
  [colorForCommunity(1), 'hsl(137.5, 65%, 60%)'],
  [colorForCommunity(25), 'hsl(137.5, 65%, 60%)'],
  [colorForCommunity(24), '#6b7280'],
  [colorWithAlpha('hsl(137.5, 65%, 60%)', 0.2), 'hsla(137.5, 65%, 60%, 0.20)'],
  [colorWithAlpha('rgb(41, 120, 142)', 0.35), 'rgba(41, 120, 142, 0.35)'],
  [colorWithAlpha('#3b82f6', 0.2), 'rgba(59, 130, 246, 0.2)'],
  [rgbOf('hsl(120, 100%, 25%)').join(), '0,128,0'],
]
for (const [color, written] of colors) test(`a colour is ${written}`, () => assert.equal(color, written))

// Sample 1 lies at 0.125, written as 13%, halfway between the first two stops.
test('the gradient of the legend shows nine samples of its ramp', () => {
  const samples = gradientCss(heatmapColor).match(/rgb\([^)]+\) \d+%/g)!
  assert.deepEqual([samples.length, samples[1], samples[8]], [9, 'rgb(227, 63, 25) 13%', 'rgb(22, 163, 74) 100%'])
})
