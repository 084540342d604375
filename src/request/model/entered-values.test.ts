/*
 * Each row sends one stored value through enteredValues and asks whether its key survives: it does
 * when its text or its being sent differs from the parameter's usual state, or when no parameter
 * has that key, as with "own".
 */
import { expect, test } from 'vitest'
import { enteredValues } from './entered-values'
import { type ParameterValue, parameterKey } from './saved-debug-request'

/**
 * The typed "7" equals the number 7 because both are compared as text.
 */
const parameters = [
  { name: 'from', in: 'query' },
  { name: 'page', in: 'query', example: 7 },
  { name: 'old', in: 'query', deprecated: true },
]

test.each<[name: string, entry: ParameterValue, isEntered: boolean]>([
  ['from', { value: '', enabled: true }, false],
  ['from', { value: '', enabled: false }, true],
  ['from', { value: 'x', enabled: true }, true],
  ['page', { value: '7', enabled: true }, false],
  ['page', { value: '', enabled: true }, true],
  ['old', { value: undefined, enabled: false }, false],
  ['old', { value: undefined, enabled: true }, true],
  ['own', { value: '', enabled: true }, true],
])('%s with %j counts as entered: %s', (name, entry, isEntered) => {
  const key = parameterKey('query', name)
  expect(Object.hasOwn(enteredValues({ [key]: entry }, parameters), key)).toBe(isEntered)
})
