/*
 * Checks the order that `inTurns` and `inFamilies` give to operations. `placed` turns texts such
 * as "get /tags" into operations, and `told` turns them back, so that whole orders can be compared
 * as lists of texts.
 */
import { expect, test } from 'vitest'
import type { PlacedOperation } from '../../openapi/reading/operations'
import { inFamilies, inTurns } from './turns'

const placed = (refs: string[]) =>
  refs.map((ref) => {
    const [method, path] = ref.split(' ')
    return { method, path } as PlacedOperation
  })
const told = ({ method, path }: PlacedOperation) => `${method} ${path}`

const shop = placed([
  'delete /shops/{shop}',
  'delete /shops/{shop}/pets/{pet}',
  'patch /shops/{shop}',
  'post /shops/{shop}/close',
  'put /shops/{shop}',
  'get /shops/{shop}',
  'get /shops/',
  'post /shops/{shop}/pets/',
  'post /shops/',
  'post /search',
])

// The slash at its end counts as a part, so `post /shops/` has turn 3, after `post /search` with
// 2.
test('things are made before they are read, changed and used, and go last, the inner ones first', () => {
  expect(inTurns(shop).map((turn) => turn.map(told))).toEqual([
    ['post /search'],
    ['post /shops/'],
    ['post /shops/{shop}/pets/'],
    ['get /shops/{shop}', 'get /shops/'],
    ['put /shops/{shop}'],
    ['patch /shops/{shop}'],
    ['post /shops/{shop}/close'],
    ['delete /shops/{shop}/pets/{pet}'],
    ['delete /shops/{shop}'],
  ])
})

// Families keep the order in which they are first met; `/search` is one of its own, so `slice`
// leaves it out of the shop's turns.
test('what belongs to one collection is tried side by side', () => {
  const others = placed(['delete /tags/{tag}', 'get /tags', 'post /tags'])
  expect(
    inFamilies([...others, ...shop])
      .flat()
      .map(told),
  ).toEqual([
    ...['post /tags', 'get /tags', 'delete /tags/{tag}'],
    ...inTurns(shop.slice(0, -1)).flat().map(told),
    'post /search',
  ])
})
