// @vitest-environment jsdom
import { afterEach, expect, test, vi } from 'vitest'
import { rememberSecrets } from '../../platform/secrets-of-page'
import type { DocsExportRequest } from './docs-export.worker'
import { publishedText } from './run-docs-export'

// Otherwise the fake `Worker` would remain for later tests.
afterEach(() => vi.unstubAllGlobals())

test('what is published is looked through for all that its author keeps secret', async () => {
  const said: ({ text: string } | DocsExportRequest)[] = []
  const content = new Blob()
  const ended = vi.fn()
  vi.stubGlobal(
    'Worker',
    class {
      /**
       * A placeholder: the code under test puts its own handler here before it posts anything.
       */
      onmessage = (_: { data: object }) => {}
      terminate = ended
      postMessage(message: (typeof said)[number]) {
        said.push(message)
        // Pieces of text get no answer; the request, known by its `format`, ends the exchange.
        if ('format' in message) this.onmessage({ data: { type: 'result', title: '', content } })
      }
    },
  )
  rememberSecrets(['violet harbour'])
  // `toBe` demands the very blob that the worker sent.
  expect(await publishedText({ text: 'openapi: 3.1.0' }, new AbortController().signal)).toBe(content)
  // The text has to arrive before the request, which makes the worker build from what it has
  // gathered.
  expect(said).toEqual([
    { text: 'openapi: 3.1.0' },
    { format: 'published', files: undefined, secrets: ['violet harbour'] },
  ])
  expect(ended).toHaveBeenCalledOnce()
})
