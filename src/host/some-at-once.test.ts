import { expect, test } from 'vitest'
import { eachOf } from './some-at-once'

test('a failure begins nothing further, and is told when nothing is under way any more', async () => {
  const items = Array.from({ length: 100 }, (_, index) => index)
  let underWay = 0
  const begun: number[] = []
  const work = async (item: number) => {
    begun.push(item)
    underWay++
    await new Promise(setImmediate)
    if (item > 0) await new Promise(setImmediate)
    underWay--
    if (item === 0) throw new Error('The disk is full.')
  }
  await expect(eachOf(items, work)).rejects.toThrow('The disk is full.')
  expect(underWay).toBe(0)
  expect(begun.length).toBeLessThan(20)
})
