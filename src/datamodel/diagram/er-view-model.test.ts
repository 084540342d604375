/*
 * Checks the view model from model to layout: each test writes a few schemas, and `viewOf`
 * reconciles them, with live tables if given, and builds nodes and edges from the result. Failures
 * can therefore come from reconciliation, column order or placement as well as from the builder
 * itself. Several expected numbers follow from the measures of cards and columns and change with
 * them.
 */
import { expect, test } from 'vitest'
import type { LiveTable } from '../core/live/live-table'
import { reconcileDataModel } from '../core/reconciliation/reconcile'
import { buildErViewModel, erNodeHeight, shownColumns } from './er-view-model'

const ref = (name: string) => ({ $ref: `#/components/schemas/${name}` })
const id = { type: 'integer' }
/**
 * None of these is a key or a reference, so without differences they tie in importance and the
 * stable sort leaves them in order.
 */
const columns = (count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`column${index}`, { type: 'string' }]))

const viewOf = (schemas: Record<string, object>, liveTables?: LiveTable[]) =>
  buildErViewModel(
    reconcileDataModel({
      doc: {
        components: {
          schemas: Object.fromEntries(
            Object.entries(schemas).map(([name, properties]) => [name, { properties }]),
          ),
        },
      },
      liveTables,
    }),
  )

test('a card shows eight columns and counts the others', () => {
  // 34 for the header and 20 a row give 34 + 160 = 194 for eight columns; beyond that the count
  // adds 18 once, so twenty columns make 212.
  expect([0, 8, 20].map(erNodeHeight)).toEqual([34, 194, 212])
  expect(viewOf({ Wide: columns(20) }).nodes[0]!.data.hiddenColumns).toBe(12)
})

test('what the database has otherwise is not among the columns that a card leaves out', () => {
  // The column of another type comes last on purpose: at index 11 it would be left out unless its
  // difference moved it forward.
  const live = Array.from({ length: 12 }, (_, index) => ({
    name: `column${index}`,
    dataType: index === 11 ? 'date' : 'varchar(255)',
    isPrimaryKey: false,
  }))
  const [wide] = viewOf({ Wide: columns(12) }, [{ name: 'wides', columns: live }]).nodes
  expect(wide!.data.columns.findIndex(({ name }) => name === 'column11')).toBeLessThan(shownColumns)
})

test('arrows lead from parents to the children on their right, each once, none to the table itself', () => {
  // `answers` points to its own table and must yield no edge. `Like` has no id, so its two
  // references are expected to be its key as well, hence 'pkfk' below.
  const { nodes, edges } = viewOf({
    Post: { id, author: ref('User'), answers: ref('Post') },
    User: { id },
    Like: { post: ref('Post'), user: ref('User') },
  })
  expect(edges.map(({ parent, child, childColumn }) => `${parent} > ${child}.${childColumn}`)).toEqual([
    'posts > likes.post',
    'users > likes.user',
    'users > posts.author',
  ])
  // Columns lie 224 + 96 = 320 apart and start at the margin of 16. `likes` depends on `posts`
  // too, so it stands two columns right of `users`, not one.
  const left = Object.fromEntries(nodes.map((node) => [node.id, node.position.x]))
  expect(left).toEqual({ users: 16, posts: 336, likes: 656 })
  expect(nodes.find((node) => node.id === 'likes')!.data.columns.map(({ kind }) => kind)).toEqual([
    'pkfk',
    'pkfk',
  ])
})

test('a table that only the database knows is one of its own', () => {
  const live = [{ name: 'audit', columns: [{ name: 'id', isPrimaryKey: true }] }]
  // Modeled tables come before those of the database alone, so the order is fixed. The live list
  // lacks the table of `User`, which makes it 'missing'.
  expect(viewOf({ User: { id } }, live).nodes.map(({ data }) => [data.status, data.logicalName])).toEqual([
    ['missing', 'User'],
    ['extra', undefined],
  ])
})

test('hundreds of tables make a picture of the shape of a screen, and no two lie upon each other', () => {
  // Left in its rank, this star would be one column of 150 cards, each 74 high with a gap of 28,
  // some 15,300 in all; the group has to be folded.
  const chained = Array.from({ length: 150 }, (_, index) => [`Child${index}`, { id, parent: ref('Parent') }])
  // From none to eleven columns, so heights run from 34 to 212 and uneven cards have to be packed.
  const alone = Array.from({ length: 100 }, (_, index) => [`Alone${index}`, columns(index % 12)])
  const { nodes } = viewOf(Object.fromEntries([['Parent', { id }], ...chained, ...alone]))
  const boxes = nodes.map(({ position: { x, y }, width, height }) => ({
    x,
    y,
    right: x + width,
    bottom: y + height,
  }))
  const width = Math.max(...boxes.map(({ right }) => right))
  const height = Math.max(...boxes.map(({ bottom }) => bottom))
  expect(width / height).toBeGreaterThan(0.8)
  expect(width / height).toBeLessThan(2)
  // Each pair is compared once, and cards that merely touch do not count as overlapping.
  const overlaps = boxes.flatMap((a, index) =>
    boxes.slice(index + 1).filter((b) => a.x < b.right && b.x < a.right && a.y < b.bottom && b.y < a.bottom),
  )
  expect(overlaps).toEqual([])
})
