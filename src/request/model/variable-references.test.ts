/*
 * Exercises finding variable references in a text and completing a half-typed one, both against
 * one list that mixes scoped variables, a base URL and a request part.
 */
import { expect, test } from 'vitest'
import { type EditorVariable, editorVariables } from './editor-variables'
import { completeReference, findReferences } from './variable-references'
import type { Variable } from './variables'

const variable = (name: string, scope: Variable['scope'], value = '', enabled = true): Variable => ({
  id: name + scope,
  name,
  scope,
  value,
  enabled,
})
const known: EditorVariable[] = [
  ...editorVariables(
    [
      variable('page', 'local', '3'),
      variable('page', 'environment', '2'),
      variable('database', 'globals'),
      variable('用户', 'globals'),
      variable('First name', 'globals'),
      variable('off', 'globals', '', false),
    ],
    'https://api.example.com',
  ),
  { name: 'petId', type: 'request' },
]

test('a text shows what sending would replace, with the value that counts', () => {
  // Single braces count only for a request part: {petId} is found, {page} is not, and the JSON at
  // the end yields nothing.
  const text = '{{baseUrl}}/pets/{petId}/{page}?page={{ page }}&x={{off}}&id={{$guid}}&json={"a":{}}'
  const found = findReferences(text, known)
  expect(found.map(({ from, to, variable }) => [text.slice(from, to), variable?.value])).toEqual([
    ['{{baseUrl}}', 'https://api.example.com'],
    ['{petId}', undefined],
    ['{{ page }}', '3'],
    ['{{off}}', undefined],
    ['{{$guid}}', undefined],
  ])
  // The disabled variable is still reported as a reference, but without a definition; $guid gets a
  // generated one.
  expect(found.slice(-2).map(({ variable }) => variable?.type)).toEqual([undefined, 'generated'])
})

// "|" is the caret.
test.each([
  ['x={{ba|', 'x={{baseUrl}}'],
  ['x={{BASE|}}&y', 'x={{baseUrl}}&y'],
  ['x={{ba|}&y', 'x={{baseUrl}}&y'],
  ['{{用|', '{{用户}}'],
  ['/pets/{p|}', '/pets/{petId}'],
  ['{{p|', '{{page}}'],
  ['{{ First n|', '{{ First name}}'],
  ['{{$t|', '{{$timestamp}}'],
  ['{{nothing|', undefined],
  ['{ "a": b|', undefined],
])('%s becomes %s', (typed, expected) => {
  const caret = typed.indexOf('|')
  const text = typed.replace('|', '')
  const found = completeReference(text, caret, known)
  // Applies the first option, so the ranking is tested too. For "x={{ba|}&y" the caret is 6, from
  // is 4 and to is 7: the one standing brace is replaced, not doubled.
  expect(found && text.slice(0, found.from) + found.options[0]!.insert + text.slice(found.to)).toBe(expected)
})
