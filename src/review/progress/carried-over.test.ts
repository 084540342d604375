import { expect, test } from 'vitest'
import type { ReviewFinding } from '../model/findings'
import { hunksOf } from '../model/hunks'
import type { FileChange } from '../model/records'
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
