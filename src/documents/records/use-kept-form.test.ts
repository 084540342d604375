// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react'
import { expect, test } from 'vitest'
import { documentRecords } from './document-records'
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
