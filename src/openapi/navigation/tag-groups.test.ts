/*
 * Checks that reading tag groups tells a list used twice from a list that contains itself.
 */
import { expect, test } from 'vitest'
import { readTagGroups } from './tag-groups'

test('a list that an alias brings into two groups stands in both', () => {
  // Both groups hold this same array. It is closed again after Shop, so Zoo can read it without a
  // warning.
  const shared = [{ name: 'Pets', tags: ['cats', 7, 'dogs'] }]
  const warnings: string[] = []
  const readName = (value: unknown) => (typeof value === 'string' ? value : undefined)
  const groups = readTagGroups(
    [{ name: 'Shop', groups: shared }, { tags: ['lost'] }, { name: 'Zoo', groups: shared }],
    readName,
    warnings,
  )
  // Zoo keeps index 2, since the nameless entry is skipped but still counted.
  expect(groups.map(({ name, index, groups }) => [name, index, groups.map((group) => group.tags)])).toEqual([
    ['Shop', 0, [['cats', 'dogs']]],
    ['Zoo', 2, [['cats', 'dogs']]],
  ])
  expect(warnings).toEqual([])
})
