/*
 * Checks how recorded actions are undone, redone and listed for an editor that has to catch up.
 * Histories sit in one map of the module, keyed by document id, so each test uses its own id and
 * its calls build on one another in order.
 */
import { expect, test } from 'vitest'
import { applyTextChange } from '../base/text-change'
import { actionsUpTo, changeOf, recordAction, redoAction, undoAction } from './action-history'

test('actions are taken back and done again one by one, until somebody types', () => {
  recordAction('shop', 'a: 1\n', 'a: 1\nb: 2\n')
  recordAction('shop', 'a: 1\nb: 2\n', 'b: 2\n')
  // Equal texts record nothing; otherwise the first undo would take back an empty step.
  recordAction('shop', 'b: 2\n', 'b: 2\n')
  expect(undoAction('shop', 'b: 2\n')).toBe('a: 1\nb: 2\n')
  expect(undoAction('shop', 'a: 1\nb: 2\n')).toBe('a: 1\n')
  expect(undoAction('shop', 'a: 1\n')).toBeUndefined()
  expect(redoAction('shop', 'a: 1\n')).toBe('a: 1\nb: 2\n')
  // The text doesn't match the history's, so nothing is popped and the redo below still finds its
  // action.
  expect(undoAction('shop', 'typed')).toBeUndefined()
  expect(redoAction('shop', 'a: 1\nb: 2\n')).toBe('b: 2\n')
})

test('an editor that comes later learns every state', () => {
  const texts = ['', 'a', 'ab', 'b']
  for (const index of [1, 2, 3]) recordAction('late', texts[index - 1]!, texts[index]!)
  const statesFrom = (start: string, actions: ReturnType<typeof actionsUpTo>) => {
    const states = [start]
    for (const action of actions) states.push(applyTextChange(states.at(-1)!, changeOf(action)))
    return states
  }
  expect(statesFrom('', actionsUpTo('late', 'b'))).toEqual(texts)
  // From `a`, one action is already done: `slice(1, 3)` leaves the two that lead to `ab` and `b`.
  for (const start of [0, 1, 2]) {
    expect(statesFrom(texts[start]!, actionsUpTo('late', 'b', texts[start]))).toEqual(texts.slice(start))
  }
  expect(actionsUpTo('late', 'b', 'c')).toEqual([])
  expect(actionsUpTo('late', 'typed', 'a')).toEqual([])
  // What was typed before an action is its editor's own to undo.
  recordAction('late', 'typed', 'type')
  // `typed` wasn't the latest known text, so recording dropped the three older actions.
  expect(statesFrom('typed', actionsUpTo('late', 'type'))).toEqual(['typed', 'type'])
})

test('an action exchanges whole characters and line ends', () => {
  recordAction('faces', 'a: 😀\r\nb: 1\n', 'a: 😁\nb: 1\n')
  // Both faces share their first UTF-16 unit, and both line ends their `\n`. A bare comparison
  // would start at 4 and split the pair.
  expect(actionsUpTo('faces', 'a: 😁\nb: 1\n')).toEqual([{ start: 3, removed: '😀\r\n', inserted: '😁\n' }])
})
