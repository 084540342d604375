// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import '../../locales/i18n'
import { useDocumentStore } from '../use-document-store'
import { FileSyncDialog } from './file-sync-dialog'

// Printing both texts in one string lets each assertion check which own text and which disk text
// the dialog passes on.
vi.mock('./compared-texts', () => ({
  ComparedTexts: ({ original, modified }: Record<string, string>) => <pre>{`${original} | ${modified}`}</pre>,
}))
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

test('each document that another program has changed is asked for by itself, and each answer is done as it says', async () => {
  vi.useFakeTimers()
  const answers: unknown[][] = []
  // Serves as both `resolve` and `relocate`: it records its arguments and drops the first
  // conflict, which brings up the next one because the dialog shows `conflicts[0]`.
  const take = async (...answer: unknown[]) => {
    answers.push(answer)
    useDocumentStore.setState(({ conflicts }) => ({ conflicts: conflicts.slice(1) }))
  }
  const ids = ['a', 'b', 'c', 'd']
  useDocumentStore.setState({
    documents: ids.map((id) => ({
      ...{ id, name: id, value: `own ${id}`, path: `/${id}.yaml`, hash: null, dirty: true, closed: false },
    })),
    conflicts: ids.map((id) => {
      // Neither c nor d has a disk text, but only c is missing as well, so only c offers to be
      // found again.
      const value = id === 'c' || id === 'd' ? null : `disk ${id}`
      return { id, path: `/${id}.yaml`, hash: id, value, missing: id === 'c' } as never
    }),
    resolve: take,
    relocate: take,
  })
  render(<FileSyncDialog />)
  const press = (text: string) => act(async () => void fireEvent.click(screen.getByText(text)))
  expect(screen.queryByRole('dialog')).toBeNull()
  // Once the keys have rested.
  await act(() => vi.advanceTimersByTimeAsync(1000))
  expect(screen.getByText('own a | disk a')).toBeTruthy()
  await press('Keep my edits')
  expect(screen.getByText('own b | disk b')).toBeTruthy()
  expect(screen.queryByText('Where is it now?')).toBeNull()
  await press('Load disk version')
  await press('Where is it now?')
  // Nobody can load what can't be read.
  await press('Load disk version')
  await press('Keep my edits')
  // `relocate` gets an id alone, hence `['c']`. The click on the disabled load button left no
  // entry, so d has just the answer that keeps the edits.
  expect(answers).toEqual([['a', false], ['b', true], ['c'], ['d', false]])
})
