// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { useDocumentStore } from '../use-document-store'
import { currentOperation, lookAt } from './current-operation'

test('what somebody looks at belongs to the document in front', () => {
  const show = (activeId: string) => useDocumentStore.setState({ activeId })
  const pets = { path: '/pets', method: 'get' }
  show('shop')
  lookAt(pets)
  expect(currentOperation()).toEqual(pets)
  show('bank')
  expect(currentOperation()).toBeUndefined()
  lookAt(pets)
  expect(currentOperation()).toEqual(pets)
  lookAt(undefined)
  expect(currentOperation()).toBeUndefined()
})
