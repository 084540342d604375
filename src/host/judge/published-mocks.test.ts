/*
 * Starts a mock for each published document and tests it against that same document, so that mock
 * and judge have to agree on the contract. Steps that failed, were refused or ended in error are
 * gathered over all documents and compared at the end.
 */
import { expect, test } from 'vitest'
import { operationsOf } from '../../openapi/reading/operations'
import { startMock } from '../mock/start-mock'
import { testDocument } from '../specprobe/test-document'
import { publishedDocuments, someOf } from '../test/published-documents'

test('the mocks of published documents keep their contracts', async () => {
  const wrong: string[] = []
  let count = 0
  for await (const { file, document } of publishedDocuments()) {
    const wanted = new Set(someOf(operationsOf(document)).map(({ path }) => path))
    // Whole paths are kept, so one selected operation brings the others of its path along.
    const paths = Object.fromEntries(
      Object.entries(document.paths ?? {}).filter(([path]) => wanted.has(path)),
    )
    // The mock gets its own copy, so a change it made would not reach the document under test.
    const mock = await startMock(structuredClone(document), { basePath: '/' }, () => {})
    const { steps } = await testDocument(
      { ...document, paths },
      {
        server: mock.describe().url,
        wallet: { environment: {} },
        mayChange: 'all',
      },
    )
    await mock.stop()
    count += steps.length
    for (const { ref, status } of steps)
      if (['failed', 'refused', 'error'].includes(status))
        wrong.push(`${file.split('/').at(-1)} ${ref} ${status}`)
  }
  // Its schema wants a tree without an end.
  expect(wrong).toEqual(['circular-request-bodies.json POST /direct failed'])
  expect(count).toBeGreaterThan(900)
}, 300_000)
