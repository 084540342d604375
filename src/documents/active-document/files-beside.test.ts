// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { onFilesBesideChanged, readFilesBeside } from './files-beside'

// The stubbed host counts its reads, which shows when an answer comes from memory and when the
// host is asked.
test('files beside a document are read once, and again when they have changed or could not be read', async () => {
  let change = (_: { id: string }) => {}
  const readBeside = vi.fn(async (id: string) => ({ success: true, references: {}, files: { a: id } }))
  vi.stubGlobal('workspaceApi', {
    listDocuments: vi.fn(),
    readBeside,
    // Hands the listener to the test, which reports a change itself further down.
    onBesideChanged: (listener: typeof change) => (change = listener),
  })
  const onChange = vi.fn()
  onFilesBesideChanged(onChange)
  const files = async (id: string) => (await readFilesBeside(id, ['./a.yaml'])).files
  readBeside.mockRejectedValueOnce(new Error('The line is down.'))
  expect(await files('shop')).toEqual({})
  expect(await files('shop')).toEqual({ a: 'shop' })
  await Promise.all([files('shop'), files('other')])
  // The failed read of shop was dropped and asked again, which makes two; the third is for other,
  // while shop gets its kept answer.
  expect(readBeside).toHaveBeenCalledTimes(3)

  change({ id: 'shop' })
  expect(onChange).toHaveBeenCalledExactlyOnceWith('shop')
  await Promise.all([files('shop'), files('other')])
  // Only shop was forgotten, so one read is added.
  expect(readBeside).toHaveBeenCalledTimes(4)
})
