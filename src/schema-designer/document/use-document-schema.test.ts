// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react'
import { expect, test } from 'vitest'
import { flushEdits, HeldEdit } from '../../base/held-edits'
import { useDocumentStore } from '../../documents/use-document-store'
import type { Schema } from '../../openapi/document'
import { setAt } from '../model/paths'
import { useDocumentSchema } from './use-document-schema'

/**
 * The padding makes this a long text, for which the schema that the hook shows may lag behind what
 * the document holds.
 */
const document = (properties: object) =>
  JSON.stringify({ components: { schemas: { Pet: { type: 'object', properties } } }, x: 'x'.repeat(50_000) })

// The hook still shows id as a string and the property old, while the text already has id as an
// integer, typed added and old gone. The merge has to take the new type of id from the text and
// its description from the edit. It drops old, which the edit never touched, and puts typed last,
// because members that others added follow those of the edit.
test('an edit keeps what was typed into a long text that has not been read since', () => {
  const [id, typed, designed, other] = ['string', 'number', 'boolean', 'integer'].map((type) => ({ type }))
  const facts = { id: 'a', name: 'a', path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [{ ...facts, value: document({ id, old: id }) }], activeId: 'a' })
  const { result, unmount } = renderHook(() => useDocumentSchema('a', ['components', 'schemas', 'Pet']))
  // Each call starts from the schema that the hook shows at that moment and names no field, so the
  // second call writes the first edit out before it waits itself.
  const design = (path: string[], value: unknown) =>
    act(() => result.current[1](setAt(result.current[0], ['properties', ...path], value) as Schema))

  // No worker reads it here.
  act(() => useDocumentStore.getState().update('a', document({ id: other, typed })))
  design(['designed'], designed)
  design(['id', 'description'], 'Its number')
  unmount()
  expect(useDocumentStore.getState().documents[0]!.value).toBe(
    document({ id: { ...other, description: 'Its number' }, designed, typed }),
  )
})

// The path still ends in Pet when the edit is written. The schema under Animal equals the one that
// the edit began with and is the only such one, so nameNow leads the edit there instead of
// creating Pet again.
test('what is typed into a schema that somebody renames meanwhile goes along', () => {
  const facts = { id: 'd', name: 'd', path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [{ ...facts, value: document({}) }], activeId: 'd' })
  const { result, unmount } = renderHook(() => useDocumentSchema('d', ['components', 'schemas', 'Pet']))
  act(() => useDocumentStore.getState().update('d', document({}).replace('Pet', 'Animal')))
  act(() => result.current[1]({ type: 'object', properties: { a: {} } }))
  unmount()
  expect(useDocumentStore.getState().documents[0]!.value).toBe(document({ a: {} }).replace('Pet', 'Animal'))
})

// The edit passes through two holds: the cell hands it to the hook, which holds it in turn. One
// flush has to empty both, as nothing is unmounted here that would write the rest.
test('who saves gets what a cell still holds', () => {
  const facts = { id: 'b', name: 'b', path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [{ ...facts, value: document({}) }], activeId: 'b' })
  const { result } = renderHook(() => useDocumentSchema('b', ['components', 'schemas', 'Pet']))
  const cell = new HeldEdit(() => result.current[1]({ type: 'string' }))
  cell.hold()
  act(flushEdits)
  expect(useDocumentStore.getState().documents[0]!.value).toContain('"Pet":{"type":"string"}')
})

// Were abc compared with the schema that has a, while the text already has ab, the merge would
// take ab for a property that somebody else added and keep both.
test('a name is written once when the next letter comes while the last one is on its way', () => {
  const facts = { id: 'c', name: 'c', path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [{ ...facts, value: document({ a: {} }) }], activeId: 'c' })
  const { result } = renderHook(() => useDocumentSchema('c', ['components', 'schemas', 'Pet']))
  const rename = (name: string) => result.current[1]({ type: 'object', properties: { [name]: {} } }, 'name')
  const cell = new HeldEdit(() => rename('abc'))
  act(() => rename('ab'))
  cell.hold()
  act(flushEdits)
  expect(useDocumentStore.getState().documents[0]!.value).toBe(document({ abc: {} }))
})
