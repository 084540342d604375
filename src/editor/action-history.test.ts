import { expect, test } from 'vitest'
import { recordAction, redoAction, statesUpTo, undoAction } from './action-history'

test('actions are taken back and done again one by one, until somebody types', () => {
  recordAction('shop', 'a: 1\n', 'a: 1\nb: 2\n')
  recordAction('shop', 'a: 1\nb: 2\n', 'b: 2\n')
  recordAction('shop', 'b: 2\n', 'b: 2\n')
  expect(undoAction('shop', 'b: 2\n')).toBe('a: 1\nb: 2\n')
  expect(undoAction('shop', 'a: 1\nb: 2\n')).toBe('a: 1\n')
  expect(undoAction('shop', 'a: 1\n')).toBeUndefined()
  expect(redoAction('shop', 'a: 1\n')).toBe('a: 1\nb: 2\n')
  expect(undoAction('shop', 'typed')).toBeUndefined()
  expect(redoAction('shop', 'a: 1\nb: 2\n')).toBe('b: 2\n')
})

test('an editor that comes later learns every state', () => {
  const texts = ['', 'a', 'ab', 'b']
  for (const index of [1, 2, 3]) recordAction('late', texts[index - 1]!, texts[index]!)
  expect(statesUpTo('late', 'b')).toEqual(texts)
  expect(statesUpTo('late', 'b', 'a')).toEqual(['a', 'ab', 'b'])
  expect(statesUpTo('late', 'typed', 'a')).toEqual(['typed'])
  // What was typed before an action is its editor's own to undo.
  recordAction('late', 'typed', 'type')
  expect(statesUpTo('late', 'type')).toEqual(['typed', 'type'])
})
