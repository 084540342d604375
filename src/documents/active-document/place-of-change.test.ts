/*
 * Checks that a change gets the same name whether it is made or taken back, which lets undo and
 * redo announce the same place. Each case compares the two texts in both orders.
 */
import { expect, test } from 'vitest'
import { editText, noteChange } from '../../base/text-change'
import { placeOfChange } from './place-of-change'

const yaml = `paths:
  /pets:
    get: {summary: List}
    post:
      summary: Add
  /shops:
    get: {summary: Shops}
components:
  schemas:
    Pet:
      properties:
        name: {type: string}
`
test.each([
  ['a word', 'Add', 'Put', 'POST /pets'],
  ['an operation that goes', '    post:\n      summary: Add\n', '', 'POST /pets'],
  ['a path that goes', '  /shops:\n    get: {summary: Shops}\n', '', '/shops'],
  [
    'a field',
    '        name: {type: string}\n',
    '        name: {type: string}\n        age: {type: integer}\n',
    'components › schemas › Pet › properties › age',
  ],
])('%s is named both ways', (_, part, other, name) => {
  const changed = yaml.replace(part, other)
  expect([placeOfChange(yaml, changed), placeOfChange(changed, yaml)]).toEqual([name, name])
})

test('only the last of several changes is named', () => {
  const titled = editText(yaml, { start: 0, end: 0, inserted: 'info: {title: Shop}\n' })
  const shops = yaml.indexOf('  /shops:')
  const length = '  /shops:\n    get: {summary: Shops}\n'.length
  const both = `info: {title: Shop}\n${yaml.slice(0, shops)}${yaml.slice(shops + length)}`
  // Notes one wide change from the first text that spans the title and the removed path; 20 is the
  // length of the title line. The title is the same in both states compared below, so it has to be
  // skipped to arrive at /shops.
  noteChange(yaml, { start: 0, end: shops + length, inserted: both.slice(0, shops + 20) }, both)
  expect([placeOfChange(both, titled), placeOfChange(titled, both)]).toEqual(['/shops', '/shops'])
})
