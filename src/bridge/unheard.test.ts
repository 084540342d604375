/*
 * Counts run from the beginning, not from the last confirmation: after 3, a late 1 or a second 3
 * removes nothing.
 */
import { expect, test } from 'vitest'
import { Unheard } from './unheard'

test('what was not confirmed stays, whatever comes late or twice', () => {
  const said = new Unheard<string>()
  for (const message of 'abcd') said.add(message)
  for (const count of [3, 1, 3]) said.confirm(count)
  expect(said.messages).toEqual(['d'])
  said.add('e')
  said.confirm(2)
  said.confirm(4)
  expect(said.messages).toEqual(['e'])
  said.confirm(5)
  expect(said.messages).toEqual([])
})
