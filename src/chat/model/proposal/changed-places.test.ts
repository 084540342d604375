import { expect, test } from 'vitest'
import { changedPlaces, removedPlaces } from './changed-places'

test('a proposal names each place that it changes once, however much of it comes at a time', () => {
  const ops = [
    { op: 'add' as const, path: ['paths', '/pets'], value: { get: {}, post: {} } },
    { op: 'replace' as const, path: ['paths', '/pets', 'GET', 'summary'], value: 'All' },
    { op: 'add' as const, path: ['components'], value: { schemas: { Pet: {}, Owner: {} } } },
    { op: 'replace' as const, path: ['info', 'title'], value: 'Pets' },
    { op: 'remove' as const, path: ['components', 'schemas', 'Cat'] },
  ]
  expect(changedPlaces(ops)).toEqual(['GET /pets', 'POST /pets', 'Pet', 'Owner', 'info title'])
  expect(removedPlaces(ops)).toEqual(['schemas Cat'])
})
