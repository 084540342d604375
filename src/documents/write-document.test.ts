// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { writeDocument } from './write-document'

/**
 * 300,000 characters, long enough for `smallChange` to offer a change.
 */
const long = 'a: 1\n'.repeat(60_000)

test('only the change of a long text is sent to whoever has the text that it was made in', async () => {
  const file = { path: '/a.yaml', hash: 'h3', name: 'a.yaml' }
  const saveDocument = vi.fn(
    async (_: { value: unknown }): Promise<object> => ({ success: true, document: file }),
  )
  // `workspaceHost` accepts a host only if it has `listDocuments`; without it the document would
  // be downloaded.
  vi.stubGlobal('workspaceApi', { listDocuments: vi.fn(), saveDocument })
  const document = { ...file, id: 'a', hash: 'h2', value: `${long}b: 2\n`, dirty: true, closed: false }
  // The last call counts: after a refused change that is the second attempt.
  const sent = async (hash: string) => {
    expect(await writeDocument(document, { value: long, hash })).toMatchObject({ kind: 'saved', file })
    return saveDocument.mock.lastCall![0].value
  }
  expect(await sent('h2')).toMatchObject({ inserted: 'b: 2\n', length: document.value.length })
  // `h1` isn't the document's `h2`, so no change is worked out and the whole text goes.
  expect(await sent('h1'), 'somebody else has written since').toBeInstanceOf(Blob)
  saveDocument.mockResolvedValueOnce({ success: false, code: 'text_needed', error: 'It has another text.' })
  expect(await sent('h2')).toBeInstanceOf(Blob)
  // An answer without a hash makes `writeToDisk` throw, which `writeDocument` turns into an
  // outcome.
  saveDocument.mockResolvedValueOnce({ success: true, document: { path: '/a.yaml' } })
  expect(await writeDocument(document)).toMatchObject({ kind: 'failed' })
})
