// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { openPageDatabase } from './page-database'

test('batches of changes are there for the next page', async () => {
  const first = openPageDatabase('batches')
  await first.write(
    new Map<string, unknown>([
      ['a', 1],
      ['b', { text: 'ü' }],
      ['c', 'old'],
    ]),
  )
  await first.write(
    new Map<string, unknown>([
      ['c', 'new'],
      ['a', undefined],
    ]),
  )
  const second = openPageDatabase('batches')
  expect(await second.keys()).toEqual(['b', 'c'])
  expect(await second.read(['c', 'a', 'b'])).toEqual(['new', undefined, { text: 'ü' }])
})

test('a batch that can not be written whole is not written at all', async () => {
  const database = openPageDatabase('whole')
  const changes = new Map<string, unknown>([
    ['a', 1],
    ['b', () => {}],
  ])
  await expect(database.write(changes)).rejects.toThrow()
  expect(await database.keys()).toEqual([])
})
