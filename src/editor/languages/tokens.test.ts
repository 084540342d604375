/*
 * Checks the colours that the YAML and JSON tokenizers give to single lines and to texts of
 * several lines. A token holds a start but no end, so shown cuts each stretch at the start of the
 * next one and drops blanks, whose class is empty. The last group feeds both tokenizers lines of
 * about 20,000 characters and bounds the time they take.
 */
import { expect, test } from 'vitest'
import { processorTime } from '../../base/test/processor-time'
import { jsonTokens } from './json-tokens'
import type { Token } from './line-tokens'
import { type YamlState, yamlTokens } from './yaml-tokens'

/** "class:text" for every coloured stretch. */
const shown = (line: string, tokens: Token[]) =>
  tokens
    .map(
      ({ startIndex, scopes }, index) => `${scopes}:${line.slice(startIndex, tokens[index + 1]?.startIndex)}`,
    )
    .filter((token) => !token.startsWith(':'))
    .join(' ')

function yaml(text: string) {
  let state: YamlState = { flow: 0 }
  return text.split('\n').map((line) => {
    // The state passes from line to line, so the lines have to be taken in order: after an open
    // quote the next line begins as a string, up to the closing quote.
    const { tokens, after } = yamlTokens(line, state)
    state = after
    return shown(line, tokens)
  })
}

test.each([
  ['openapi: 3.1.0 # ours', ['key:openapi operators:: string:3.1.0 comment:# ours']],
  ['/pets/{id}:', ['key:/pets/{id} operators::']],
  ['"200":\n- name: a: b', ['key:"200" operators::', 'operators:- key:name operators:: string:a: b']],
  [
    'a: {b: 1, "c": [x, ~]}',
    [
      'key:a operators:: delimiter:{ key:b operators:: number:1 delimiter:, key:"c" operators:: delimiter:[ string:x delimiter:, keyword:~ delimiter:] delimiter:}',
    ],
  ],
  ['url: https://a.example/#top', ['key:url operators:: string:https://a.example/#top']],
  [
    'a: &id !!str "x: y"\nb: *id',
    ['key:a operators:: namespace:&id tag:!!str string:"x: y"', 'key:b operators:: namespace:*id'],
  ],
  [
    'a: "one\n  two: 2"\nb: true',
    ['key:a operators:: string:"one', 'string:  two: 2"', 'key:b operators:: keyword:true'],
  ],
  [
    '- text: |\n    returns: null\n      deeper\n\n    # no comment\n  next: 1',
    [
      'operators:- key:text operators:: operators:|',
      'string:    returns: null',
      'string:      deeper',
      'string:',
      'string:    # no comment',
      'key:next operators:: number:1',
    ],
  ],
  ['a: >-\nb: 1', ['key:a operators:: operators:>-', 'key:b operators:: number:1']],
])('YAML %j', (text, expected) => expect(yaml(text)).toEqual(expected))

test('JSON tells keys from values', () => {
  // The colon behind "a" makes it a key. The second quoted text holds an escaped quote, which must
  // not end it.
  const line = '"a": ["b\\"", -1.5e3, true], // why'
  expect(shown(line, jsonTokens(line))).toBe(
    'key:"a" delimiter:: delimiter:[ string:"b\\"" delimiter:, number:-1.5e3 delimiter:, keyword:true delimiter:] delimiter:, comment:// why',
  )
})

test.each([
  'a b '.repeat(5000),
  '"\\\\" '.repeat(4000),
  '"'.repeat(20_000),
  `a: '${"''".repeat(9000)}`,
  '{['.repeat(9000),
])('a line of 20,000 characters is coloured in no time (%#)', (line) => {
  const colour = () => {
    yaml(line)
    jsonTokens(line)
  }
  // Catches a pattern whose work grows with the square of the line's length: 20,000 characters
  // would mean some 400,000,000 steps.
  expect(processorTime(colour)).toBeLessThan(500)
})
