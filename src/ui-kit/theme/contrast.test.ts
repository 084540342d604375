/*
 * Checks that the colours of both themes contrast enough to be read. It takes the colours out of
 * the text of `tokens.css`, computes the WCAG contrast ratio of each listed pair and collects the
 * pairs below their minimum. A second test keeps the two themes' lists of colours alike.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'

const css = readFileSync(new URL('./tokens.css', import.meta.url), 'utf8')

function colours(theme: string): Record<string, string> {
  // The block ends at the first closing brace, so a theme's block can't contain nested rules.
  const block = css.slice(css.indexOf(`[data-theme="${theme}"] {`)).split('}')[0]!
  return Object.fromEntries(
    Array.from(block.matchAll(/--color-([\w-]+): (#\w{6});/g), ([, name, hex]) => [name, hex]),
  )
}

/**
 * Relative luminance as WCAG defines it, from 0 for black to 1 for white. The offsets 1, 3 and 5
 * skip the `#` and pick the red, green and blue digits.
 */
function luminance(hex: string): number {
  const [red, green, blue] = [1, 3, 5].map((at) => {
    const share = Number.parseInt(hex.slice(at, at + 2), 16) / 255
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
  })
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!
}

/**
 * Sorting makes the order of the arguments irrelevant. Black and white give (1 + 0.05) / (0 +
 * 0.05) = 21, equal colours give 1.
 */
function contrast(one: string, other: string): number {
  const [dark, light] = [luminance(one), luminance(other)].sort((a, b) => a - b)
  return (light! + 0.05) / (dark! + 0.05)
}

const surfaces = ['surface', 'surface-subtle', 'surface-hover', 'surface-selected', 'surface-raised']
const status = ['danger', 'warning', 'success', 'info', 'teal', 'graphql']
const inks = [
  'text-primary',
  'text-secondary',
  'text-tertiary',
  'accent',
  'accent-blue',
  'secret',
  'dynamic',
  ...status,
]

/** Which colour stands on which, and the least contrast that WCAG AA asks there. */
const pairs: [string, string, number][] = [
  ...surfaces.flatMap((surface) => inks.map((ink) => [ink, surface, 4.5] as [string, string, number])),
  ...status.flatMap((name): [string, string, number][] => [
    [name, `${name}-soft`, 4.5],
    ['text-primary', `${name}-soft`, 4.5],
    ['text-inverse', name, 4.5],
  ]),
  ['accent', 'accent-bg-soft', 4.5],
  ['on-accent', 'accent', 4.5],
  ['text-inverse', 'text-primary', 4.5],
  ['border-strong', 'surface', 3],
  ['focus-ring', 'surface', 3],
  ['focus-ring', 'surface-selected', 3],
]

test.each(['light', 'dark'])('the %s theme keeps its texts and controls legible', (theme) => {
  const table = colours(theme)
  const tooFaint = pairs
    .map(([ink, ground, least]) => ({ ink, ground, least, found: contrast(table[ink]!, table[ground]!) }))
    .filter(({ found, least }) => !(found >= least))
  // Comparing with an empty list makes a failure print each faint pair with its ratio.
  expect(tooFaint).toEqual([])
})

// The keys are compared as arrays, so their order in the file has to match too.
test('both themes define the same colours', () => {
  expect(Object.keys(colours('dark'))).toEqual(Object.keys(colours('light')))
})
