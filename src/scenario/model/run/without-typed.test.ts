import { expect, test } from 'vitest'
import { failureWithoutTyped, withoutTyped } from './without-typed'

test('what was typed for a run stands in none of its traces', () => {
  const failure = {
    planCardId: '42',
    scenarioName: 'Sign up',
    stepIndex: 42,
    ref: 'GET /users/{name}',
    request: {
      url: 'https://a.test/users/Ann%20Lee?age=42',
      body: { name: 'Ann Lee', age: 42, tags: ['Annabel'] },
    },
    assertionsFailed: [{ name: 'Name', error: 'Expected "Ann Lee", found "Bob"' }],
    response: { status: 42, body: 'Hello Ann Lee' },
    variables: { name: 'Ann Lee', age: '42', id: '7' },
  }
  expect(failureWithoutTyped(failure, ['Ann Lee', '42', '', 'a-b/c (d) [e]'])).toEqual({
    planCardId: '42',
    scenarioName: 'Sign up',
    stepIndex: 42,
    response: { status: 42, body: 'Hello ••••••' },
    ref: 'GET /users/{name}',
    request: {
      url: 'https://a.test/users/••••••?age=••••••',
      body: { name: '••••••', age: '••••••', tags: ['Annabel'] },
    },
    assertionsFailed: [{ name: 'Name', error: 'Expected "••••••", found "Bob"' }],
    variables: { name: '••••••', age: '••••••', id: '7' },
  })
})

test('of a value that begins with another one nothing is left', () => {
  expect(withoutTyped('Bearer blue-42', ['blue', 'blue-42'])).toBe('Bearer ••••••')
})
