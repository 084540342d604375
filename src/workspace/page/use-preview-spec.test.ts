// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import { usePreviewSpec } from './use-preview-spec'

/** A longer document takes longer to be prepared. */
const prepared = vi.hoisted(() => [] as (() => void)[])
// Each preparation stays open until the test calls its function, and they are queued in the order
// of the renders.
vi.mock('../../base/steps', () => ({ inSteps: () => new Promise<void>((done) => prepared.push(done)) }))

test('the newest state of a document stays, whichever is ready last', async () => {
  const titled = (title: string) =>
    ({ openapi: '3.2.0', info: { title }, paths: {} }) as unknown as OpenApiDocument
  const { result, rerender } = renderHook(usePreviewSpec, {
    initialProps: titled('Old') as OpenApiDocument | null,
  })
  rerender(titled('New'))
  // Finishes 'New' first and 'Old' after it; the late one must not replace the newer.
  for (const done of prepared.toReversed()) {
    await act(async () => done())
    expect(result.current?.info?.title).toBe('New')
  }
  // Without a document the result is cleared at once, with no preparation to wait for.
  rerender(null)
  expect(result.current).toBeNull()
})
