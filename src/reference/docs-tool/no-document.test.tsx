// @vitest-environment jsdom
import { render } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { expect, test, vi } from 'vitest'
import { useDocumentStore } from '../../documents/use-document-store'
import { NoDocument } from './no-document'

test('in a browser tab a file is imported, unless it is too large', async () => {
  const importText = vi.fn(async () => ({ ok: true as const, documentId: 'a' }))
  // A mock takes the place of the store's import, so the test sees just what the picker hands
  // over.
  useDocumentStore.setState({ importText })
  const onError = vi.fn()
  const { container } = render(<NoDocument onError={onError} />)
  const picker = container.querySelector<HTMLInputElement>('input[type="file"]')!
  const file = (length: number) => new File(['a'.repeat(length)], 'pets.yaml')

  // 6 * 1024 * 1024 letters of one byte each are 6,291,456 bytes, above the limit.
  await userEvent.upload(picker, file(6 * 1024 * 1024))
  expect(onError).toHaveBeenLastCalledWith('File exceeds the 5 MB import limit.')
  expect(importText).not.toHaveBeenCalled()
  await userEvent.upload(picker, file(3))
  // Polled, as the text of a file is read asynchronously.
  await expect.poll(() => importText).toHaveBeenCalledWith('pets.yaml', 'aaa')
  // An accepted file clears the message of the refused one.
  expect(onError).toHaveBeenLastCalledWith('')
})
