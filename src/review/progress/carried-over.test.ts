/*
 * Checks that findings keep apart, and keep their ids, when two judgements are joined or a model
 * is asked again.
 */
import { expect, test } from 'vitest'
import type { ReviewFinding } from '../model/findings'
import { hunksOf } from '../model/hunks'
import type { FileChange } from '../model/records'
import { asKnown } from './as-known'
import { joined } from './carried-over'

test('the same fault at two lines is two findings, of which each can be decided', () => {
  const [before, after] = ['a\n', 'b\nsame\nb\nsame\n']
  const change = {
    path: 'a.ts',
    status: 'modified',
    before,
    after,
    hunks: hunksOf(before, after),
  } as FileChange
  const at = (line: number) => ({ judged: '', findings: [{ id: 'x', side: 'new', line } as ReviewFinding] })
  const { findings } = joined(change, joined(change, at(2), at(4)), at(1))
  expect(findings.map(({ line }) => line)).toEqual([1, 2, 4])
  expect(new Set(findings.map(({ id }) => id)).size).toBe(3)
  expect(findings.find(({ line }) => line === 2)!.id, 'what is decided already keeps its name').toBe('x')
})

test('a fault that is found again in other words keeps its name, and none beside it takes that', () => {
  const finding = (id: string, line: number, title: string, hasChanged = false) =>
    ({ id, side: 'new', line, title, category: title.split(' ')[0]!, hasChanged }) as ReviewFinding
  const known = [
    finding('leak', 3, 'security: leaks'),
    finding('slow', 3, 'speed: slow'),
    finding('moved', 20, 'security: open', true),
  ]
  const again = [
    finding('1', 3, 'security: tells a secret'),
    finding('2', 4, 'speed: slow'),
    finding('3', 22, 'security: open to all'),
  ]
  // `leak` is found by its line and category. `slow` has the same title but stands one line off,
  // which is too far for an unchanged line, so it is left over. `moved` has changed, so two lines
  // off is still near enough.
  const { findings, others } = asKnown(again, known)
  expect(findings.map(({ id }) => id)).toEqual(['leak', '2', 'moved'])
  expect(others).toEqual([known[1]])
})
