// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react'
import { expect, test } from 'vitest'
import { addToDocument } from '../../documents/variables/add-to-document'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { useKeptWords } from './use-kept-words'

const namesOf = () => useVariablesStore.getState().variables.map(({ name }) => name)

test('a secret becomes a variable of its document, and never a second one of the same name', () => {
  addToDocument('theirs', [{ name: 'password', value: 'of others' }])
  addToDocument('mine', [{ name: 'room', value: 'kitchen' }])
  const { result } = renderHook(() => useKeptWords('mine'))
  // The variable "password" belongs to another document and is out of reach here, so the name is
  // still free.
  expect(['password', 'room'].map(result.current.isTaken)).toEqual([false, true])

  act(() => result.current.keeper.toggle('swordfish', 'room'))
  // "room" is the name of an ordinary variable, so the secret gets the next free one.
  expect([...result.current.keeper.kept]).toEqual([['swordfish', 'room_2']])
  const given = new Map([
    ['violet harbour', 'password'],
    ['q7Rt9vBx2LmZ4k', 'room'],
    ['bitcoin', 'token'],
  ])
  // Only "violet harbour" is added from the map: "room" exists already, and "bitcoin" is a plain
  // word under a name that is not a password's. The kept word follows it, and the second call
  // finds both known and adds nothing.
  result.current.remember(given)
  result.current.remember(given)
  expect(namesOf()).toEqual(['password', 'room', 'password', 'room_2'])
  const { variables } = useVariablesStore.getState()
  expect(variables.filter(({ secret }) => secret).map(({ value }) => value)).toEqual([
    'violet harbour',
    'swordfish',
  ])
})
