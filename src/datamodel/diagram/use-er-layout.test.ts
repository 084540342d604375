// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { reconcileDataModel } from '../core/reconciliation/reconcile'
import type { ErLayoutRequest } from './er-graph-layout.worker'
import { buildErViewModel } from './er-view-model'
import { useErLayout } from './use-er-layout'

/**
 * Each call gives a new reconciliation, which the hook takes for a change even when the count is
 * the same.
 */
const tables = (count: number) =>
  reconcileDataModel({
    doc: {
      components: {
        schemas: Object.fromEntries(
          Array.from({ length: count }, (_, index) => [
            `T${index}`,
            { properties: { id: { type: 'integer' } } },
          ]),
        ),
      },
    },
  })

/** Workers that have been started and not ended. */
let working: FakeWorker[] = []
/**
 * Lays nothing out: it keeps the request, and a test answers by calling onmessage or onerror
 * itself. Starting and ending are recorded in working.
 */
class FakeWorker {
  onmessage?: (event: { data: object }) => void
  onerror?: () => void
  request?: ErLayoutRequest
  constructor() {
    working.push(this)
  }
  postMessage(request: ErLayoutRequest) {
    this.request = request
  }
  terminate() {
    working = working.filter((worker) => worker !== this)
  }
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('Worker', FakeWorker)
  working = []
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('a small diagram stays until one worker has laid out the last of a burst of large ones', () => {
  // One table below largeDiagram, so this one is built during the render, without a worker.
  const { result, rerender, unmount } = renderHook(useErLayout, { initialProps: tables(24) })
  const last = tables(30)
  // Each rerender clears the timer of the one before, so after the pause of 120 ms just the last
  // one starts a worker.
  for (const next of [tables(28), tables(29), last]) rerender(next)
  act(() => vi.advanceTimersByTime(120))
  expect(working).toHaveLength(1)
  expect(result.current!.nodes).toHaveLength(24)

  const { generation, reconciliation } = working[0]!.request!
  expect(reconciliation).toBe(last)
  const viewModel = buildErViewModel(last)
  // An answer of an older generation must be passed over; if it counted, the diagram would have 0
  // nodes instead of 24.
  act(() =>
    working[0]!.onmessage!({ data: { generation: generation - 1, viewModel: { nodes: [], edges: [] } } }),
  )
  expect(result.current!.nodes).toHaveLength(24)
  act(() => working[0]!.onmessage!({ data: { generation, viewModel } }))
  expect(result.current).toBe(viewModel)
  // The hook ends its worker once the answer is in.
  expect(working).toEqual([])

  // This time the worker is still busy when the hook goes away, so the cleanup has to end it.
  rerender(tables(31))
  act(() => vi.advanceTimersByTime(120))
  unmount()
  expect(working).toEqual([])
})

test('a worker that fails leaves a diagram all the same', () => {
  const { result } = renderHook(useErLayout, { initialProps: tables(30) })
  // 30 tables wait for a worker, and there is no earlier diagram to show meanwhile.
  expect(result.current).toBeUndefined()
  act(() => vi.advanceTimersByTime(120))
  // After the error the hook builds the layout itself.
  act(() => working[0]!.onerror!())
  expect(result.current!.nodes).toHaveLength(30)
})
