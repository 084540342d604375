/*
 * Runs `compareWithLive` on one small entity against a live table that differs, one that is absent
 * and one that is hidden.
 */
import { expect, test } from 'vitest'
import { extractEntities } from '../entities/extract-entities'
import { compareWithLive } from './compare-with-live'

const properties = { id: { type: 'integer' }, name: { type: 'string' }, age: { type: 'integer' }, note: {} }
const [entity] = extractEntities({
  components: { schemas: { Pet: { properties, required: ['id', 'name', 'age'] } } },
})
const live = (name: string, dataType: string, nullable = false) => ({
  name,
  dataType,
  nullable,
  isPrimaryKey: name === 'id',
})

test('of a live table only that is told which the model says otherwise', () => {
  // "ID" pairs with "id" in spite of its case, and "vip" has no counterpart in the model.
  const columns = [
    live('ID', 'bigint'),
    live('name', 'varchar(255)', true),
    live('age', 'text'),
    live('vip', 'int'),
  ]
  const { status, items, actionableCount } = compareWithLive('mysql', entity!, { name: 'pets', columns })
  expect(items.map((item) => [item.kind, 'column' in item ? item.column : undefined])).toEqual([
    ['nullability', 'name'],
    ['type_mismatch', 'age'],
    ['missing_column', 'note'],
    ['extra_column', undefined],
  ])
  // Only "age" and "note" count as actionable: the nullability of "name" is a warning and the
  // extra "vip" mere information.
  expect([status, actionableCount]).toEqual(['drift', 2])
  expect(compareWithLive('mysql', entity!).status).toBe('missing')
  // Without `isHidden`, the empty column list would report every modeled column as missing.
  const hidden = compareWithLive('mysql', entity!, { name: 'pets', columns: [], isHidden: true })
  expect([hidden.status, hidden.items]).toEqual(['matched', []])
})
