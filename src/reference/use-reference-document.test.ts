// @vitest-environment jsdom
import { cleanup, renderHook } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import type { UpgradeRequest } from './upgrade.worker'
import { useReferenceDocument } from './use-reference-document'

afterEach(cleanup)

test('while a document is checked, what it was in between is left out', async () => {
  const asked: number[] = []
  // Holds back the worker's reply until the test calls it, which keeps the first check running
  // while newer inputs arrive.
  let answer = () => {}
  vi.stubGlobal(
    'Worker',
    class extends EventTarget {
      postMessage({ id, ...request }: UpgradeRequest) {
        if ('part' in request) return
        asked.push(id)
        // An answer with neither part nor error marks the end.
        answer = () => this.dispatchEvent(new MessageEvent('message', { data: { id } }))
      }
    },
  )
  const version = (number: number) => ({ swagger: '2.0', info: { title: 'Pets', version: `${number}` } })
  const newest = version(9)
  const { result, rerender } = renderHook(({ input }) => useReferenceDocument(input, true), {
    initialProps: { input: version(1) },
  })
  await expect.poll(() => asked).toHaveLength(1)
  // Versions 2 and 3 are outdated before their turn comes, so they are skipped: four inputs make
  // two requests, for 1 and 9.
  for (const input of [version(2), version(3), newest]) rerender({ input })
  answer()
  await expect.poll(() => asked).toHaveLength(2)
  answer()
  await expect.poll(() => result.current.isLoading).toBe(false)
  expect(asked).toHaveLength(2)
})
