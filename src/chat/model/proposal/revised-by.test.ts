import { expect, test } from 'vitest'
import type { PatchOp } from '../cards'
import { isRevisedBy } from './revised-by'

const add = (path: string, value: unknown = { summary: path }): PatchOp => ({
  op: 'add',
  path: path.split('.'),
  value,
})
const item = { get: { summary: 'All customers' } }

test.each<[string, PatchOp[], PatchOp[], boolean]>([
  ['the same place', [add('info.title', 'A')], [add('info.title', 'B')], true],
  ['what holds it', [add('paths./a.get.summary', 'A')], [add('paths./a.get')], true],
  ['a part of it', [add('paths./a.get')], [add('paths./a.get.summary', 'A')], false],
  ['something beside it', [add('paths./a', item)], [add('paths./a', { post: {} })], false],
  ['one of two places', [add('info.title', 'A'), add('info.version', '1')], [add('info.title', 'B')], false],
  ['another name for it', [add('paths./customers', item)], [add('paths./clients', item)], true],
  ['one more item', [add('tags.-', 'a')], [add('tags.-', 'a')], false],
])('a proposal is revised by what writes to %s: %j', (_, proposal, newer, isRevised) => {
  expect(isRevisedBy(proposal, newer)).toBe(isRevised)
})
