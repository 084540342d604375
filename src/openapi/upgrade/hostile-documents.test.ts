/*
 * Gives the upgrade input that could exhaust the stack or the memory, both as text and as objects,
 * and expects an error whose message tells which check stopped it. The last test is about the
 * opposite, an odd member name that has to survive.
 */
import { expect, test } from 'vitest'
import { upgradeToOpenApi32 } from './upgrade-to-32'

const head = 'openapi: 3.1.0\ninfo: {title: T, version: "1"}\npaths: {}\n'
const levels = 10_000

const nested = `${'['.repeat(levels)}${']'.repeat(levels)}`
const tenfold = (name: string) => `[${Array(10).fill(`*${name}`).join()}]`
/**
 * Each level lists the one before it ten times, so thirty short lines stand for 10^30 leaves once
 * their aliases are expanded.
 */
const billions = Array.from(
  { length: 30 },
  (_, level) => `x-${level + 1}: &a${level + 1} ${tenfold(`a${level}`)}`,
)
/**
 * The same growth without text: thirty arrays in memory, each holding the one before it ten times.
 */
const shared = Array.from({ length: 30 }).reduce<unknown>((inner) => Array(10).fill(inner), 'x')
/**
 * S0 leads to S1 and so on, until the remainder takes S4999 back to S0.
 */
const circle = Array.from({ length: 5_000 }, (_, index) => [
  `S${index}`,
  { $ref: `#/components/schemas/S${(index + 1) % 5_000}` },
])

test.each<[what: string, input: unknown, message: RegExp]>([
  ['10,000 levels of JSON', `{"openapi":"3.1.0","x-a":${nested}}`, /nested over 200 levels/],
  ['10,000 levels of YAML', `${head}x-a: ${nested}`, /nesting exceeded/],
  ['10,000 levels of objects', { 'x-a': JSON.parse(nested) }, /nested over 200 levels/],
  ['an alias inside its own anchor', `${head}components: {schemas: {A: &a {items: *a}}}`, /contains itself/],
  [
    'aliases that expand to gigabytes',
    `${head}x-0: &a0 [x]\n${billions.join('\n')}`,
    /expand to too much data/,
  ],
  ['objects that expand to gigabytes', { openapi: '3.1.0', 'x-a': shared }, /expand to too much data/],
  [
    'references in a circle',
    { openapi: '3.1.0', info: { title: 'T' }, components: { schemas: Object.fromEntries(circle) } },
    /reference to itself/,
  ],
  [
    'an unexpected member "__proto__"',
    `${head}components: {__proto__: {schemas: {}}}`,
    /Property __proto__ is not/,
  ],
])('%s end in an error', async (_, input, message) => {
  await expect(upgradeToOpenApi32(input)).rejects.toThrow(message)
})

test('"__proto__" is a name like any other where names are free', async () => {
  const text = `{"swagger": "2.0", "info": {"title": "T", "version": "1"}, "paths": {},
    "definitions": {"__proto__": {"properties": {"__proto__": {"type": "string", "x-nullable": true}}}}}`
  // A plain assignment to "__proto__" sets the prototype instead of a member, and JSON.stringify
  // lists own members only, so a single such step along the way would lose the schema here.
  expect(JSON.stringify((await upgradeToOpenApi32(text)).components)).toBe(
    '{"schemas":{"__proto__":{"properties":{"__proto__":{"type":["string","null"]}}}}}',
  )
})
