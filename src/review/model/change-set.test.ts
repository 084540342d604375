/*
 * Checks how changed paths are split into expected ones and ones that need approval, first without
 * any approval and then with two.
 */
import { expect, test } from 'vitest'
import { changeSetOf } from './change-set'
import type { FileChange } from './records'

test('what others wrote and the project now runs needs approval, in whatever folder it is named', () => {
  const paths = [
    'src/a.ts',
    'packages/shop/package.json',
    'go.sum',
    './web/yarn.lock',
    'docs/package.json.md',
  ]
  const changes = paths.map((path) => ({ path }) as FileChange)
  const found = (approved?: string[]) => changeSetOf('/shop', changes, approved)
  expect(found().drift.map(({ path, kind }) => [path, kind])).toEqual([
    ['packages/shop/package.json', 'new-dependency'],
    ['go.sum', 'lockfile'],
    ['./web/yarn.lock', 'lockfile'],
  ])
  // Both sides are normalized before they are compared, so './go.sum' approves 'go.sum' and
  // 'web//yarn.lock' approves './web/yarn.lock'.
  const { drift, changeSet } = found(['./go.sum', 'web//yarn.lock'])
  expect(drift).toHaveLength(1)
  expect(changeSet.expectedPaths).toEqual(['src/a.ts', 'go.sum', 'web/yarn.lock', 'docs/package.json.md'])
})
