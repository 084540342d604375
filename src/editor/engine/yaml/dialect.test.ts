/*
 * Holds the editor's YAML reader and the one for whole specifications to the same dialect. Each
 * row is read by both and must give the same value, or make both throw where the value is
 * undefined.
 */
import { expect, test } from 'vitest'
import { parseYaml } from '../../../openapi/parse-spec'
import { load } from './read'
import { documentSchema } from './tag-types'

/**
 * Put before the merge cases: a key of the mapping itself wins wherever it stands, so `b` stays 3,
 * and of several merged mappings the earlier one wins, so `d` stays 2.
 */
const merged = 'x: &x {b: 1, d: 2}\n'
const x = { b: 1, d: 2 }

/** What both readers make of a text; undefined where it is no YAML of ours. */
const table: [text: string, value: unknown][] = [
  [`${merged}c: {<<: *x}`, { x, c: x }],
  [`${merged}c:\n  b: 3\n  <<: *x\n  e: 4`, { x, c: { b: 3, d: 2, e: 4 } }],
  [`${merged}c: {<<: [*x, {d: 5, f: 6}]}`, { x, c: { b: 1, d: 2, f: 6 } }],
  ['a: {"<<": {b: 1}}', { a: { '<<': { b: 1 } } }],
  ['a: {<<: 1}', undefined],
  ['a: 2001-02-03\nb: 2001-02-03T04:05:06Z', { a: '2001-02-03', b: '2001-02-03T04:05:06Z' }],
  ['[yes, no, on, off, y, n, True, FALSE]', ['yes', 'no', 'on', 'off', 'y', 'n', true, false]],
  ['[1:30, 1_000, 0777, 0o17, 0x1F, 0b11]', ['1:30', '1_000', 777, 15, 31, '0b11']],
  ['[1., .5, +1, 1e3, .inf, ~, Null]', [1, 0.5, 1, 1000, Number.POSITIVE_INFINITY, null, null]],
  ['200: a\n"201": b\nnull: c', { 200: 'a', 201: 'b', null: 'c' }],
  ['a: 1\n"a": 2', undefined],
  ['a: !!str 1\nb: !!int "2"', { a: '1', b: 2 }],
  ['a: !!binary aGk=', undefined],
  ['a: !own 1', undefined],
  ['__proto__: {a: 1}', JSON.parse('{"__proto__": {"a": 1}}')],
  ['a: *missing', undefined],
  ['a: 1\n---\nb: 2', undefined],
  ['%YAML 1.1\n---\na: yes', { a: 'yes' }],
  ['\uFEFFa: 1\r\nb: |\r\n  x\r\n', { a: 1, b: 'x\n' }],
]

test.each(table)('both readers agree on %j', (text, value) => {
  const editors = (written: string) => load(written, { schema: documentSchema })
  for (const read of [parseYaml, editors]) {
    // The function is wrapped so that the throw happens inside `expect`; one reader accepting the
    // text is enough to fail.
    if (value === undefined) expect(() => read(text)).toThrow()
    else expect(read(text)).toEqual(value)
  }
})
