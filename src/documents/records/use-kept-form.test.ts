// @vitest-environment jsdom
import { act, renderHook, waitFor } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { useDocumentStore } from '../use-document-store'
import { documentRecords } from './document-records'
import { useFilledRecords } from './use-filled-records'
import { useKeptForm } from './use-kept-form'

test('a form begins with what was filled in before, unless that was about something else', async () => {
  await documentRecords.fill('shop')
  await documentRecords.fill('game')
  const open = (table: string, documentId = 'shop') =>
    renderHook(({ id }) => useKeptForm(id, 'rows', { count: 1 }, table), { initialProps: { id: documentId } })
  const first = open('users')
  expect(first.result.current).toMatchObject({ value: { count: 1 }, older: undefined })
  act(() => first.result.current.change({ count: 7 }))
  first.unmount()

  expect(open('users').result.current.value).toEqual({ count: 7 })
  const changed = open('users with an email')
  expect(changed.result.current).toMatchObject({ value: { count: 1 }, older: { count: 7 } })
  changed.rerender({ id: 'game' })
  expect(changed.result.current, 'of another document').toMatchObject({
    value: { count: 1 },
    older: undefined,
  })
  changed.rerender({ id: 'shop' })
  act(() => changed.result.current.change({ count: 8 }))
  expect(changed.result.current).toMatchObject({ value: { count: 8 }, older: undefined })
  changed.result.current.forget()
  expect(open('users with an email').result.current.value).toEqual({ count: 1 })
})

test('only what was read has nothing, whatever became of another document; one that can not be read is told', async () => {
  const { result, rerender } = renderHook(({ id }) => useFilledRecords(id), { initialProps: { id: 'bank' } })
  const seen = [result.current]
  for (const id of ['zoo', 'locked']) {
    await waitFor(() => expect(result.current).toBe(true))
    if (id === 'locked') vi.spyOn(documentRecords, 'fill').mockRejectedValueOnce(new Error('No access'))
    rerender({ id })
    seen.push(result.current)
  }
  expect(seen).toEqual([false, false, false])
  await waitFor(() =>
    expect([result.current, useDocumentStore.getState().error]).toEqual([true, 'No access']),
  )
})
