// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { useDocumentStore } from '../use-document-store'
import { askedTest, currentOperation, lookAt, openInTest } from './current-operation'

test('what somebody looks at belongs to the document in front', () => {
  const show = (activeId: string) => useDocumentStore.setState({ activeId })
  const pets = { path: '/pets', method: 'get' }
  show('shop')
  lookAt(pets)
  expect(currentOperation()).toEqual(pets)
  show('bank')
  // The place is still stored, but with the id of `shop`, so it doesn't count for `bank`.
  expect(currentOperation()).toBeUndefined()
  lookAt(pets)
  expect(currentOperation()).toEqual(pets)
  // Clears the place without another document coming to the front.
  lookAt(undefined)
  expect(currentOperation()).toBeUndefined()
})

test('how a request was asked for counts once, and for its own operation', () => {
  const [pets, shops] = ['/pets', '/shops'].map((path) => ({ path, method: 'get' }))
  openInTest(pets!, true)
  // Asking for another operation doesn't use up the request: the next line still gets it.
  expect(askedTest(shops!)).toBeUndefined()
  expect(askedTest(pets!)).toEqual({ place: pets, inEnvironment: true })
  expect(askedTest(pets!), 'opened again').toBeUndefined()
  openInTest(pets!, true)
  // There is room for one request only, so this one replaces that for `pets`. Without the second
  // argument `inEnvironment` is false.
  openInTest(shops!)
  expect([askedTest(pets!), askedTest(shops!)]).toEqual([undefined, { place: shops, inEnvironment: false }])
})
