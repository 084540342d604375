// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react'
import { expect, test } from 'vitest'
import { useWriteFailure, writeReporter } from './persistence-error'

test('what can not be written is told for as long as that is so, whatever others write', () => {
  const { result } = renderHook(useWriteFailure)
  const [texts, requests] = [writeReporter(), writeReporter()]
  const heard = (report: () => void) => {
    act(report)
    return result.current
  }
  expect(heard(() => texts(false, 'The disk is full.'))).toBe('The disk is full.')
  expect(heard(() => requests(true))).toBe('The disk is full.')
  // Both fail now, and the failure that was entered first is the one told.
  expect(heard(() => requests(false))).toBe('The disk is full.')
  // What remains is the failure without a reason: the empty string still means that something is
  // not written, and only undefined means that all is well.
  expect(heard(() => texts(true))).toBe('')
  expect(heard(() => requests(true))).toBeUndefined()
})
