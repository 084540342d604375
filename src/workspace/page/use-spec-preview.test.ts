// @vitest-environment jsdom
import { act, cleanup, renderHook } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createStage } from '../../assistant/stage'
import { nodeTab, type WorkspaceTab } from '../../debugger/tabs/open-tabs'
import type { SpecleafHandle } from '../../reference'
import { useSpecPreview } from './use-spec-preview'

/**
 * Accepts each operation, and its calls are the record that the tests compare.
 */
const selectOperation = vi.fn((_id: string) => true)
/** A viewer of these operations. */
const viewer = (...operations: string[]) =>
  ({
    // A viewer without operations counts as one that is still loading.
    isLoading: () => operations.length === 0,
    getOperations: () =>
      operations.map((id) => {
        // The id "get /pets" gives the method "get" and the path "/pets".
        const [method, path] = id.split(' ')
        return { id, method, path }
      }),
    selectOperation,
  }) as unknown as SpecleafHandle
const shown = () => selectOperation.mock.calls.flat()

// The hook tries again by timer, so the tests move the clock themselves.
beforeEach(() => {
  vi.useFakeTimers()
  selectOperation.mockClear()
})
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})
const wait = (ms: number) => act(async () => vi.advanceTimersByTime(ms))
/**
 * Passing the stage of an earlier call lets a second mount carry on with its state.
 */
const open = (tab?: WorkspaceTab, stage = createStage()) => ({
  stage,
  ...renderHook(() => useSpecPreview(stage, false, tab)),
})

test('an operation is scrolled to once, as soon as the viewer has it', async () => {
  const { stage, result, rerender } = open()
  act(() => stage.openOperation({ path: '/pets', method: 'GET' }))
  await wait(500)
  // A large document is read for long.
  result.current.previewRef.current = viewer()
  // Far longer than 15 attempts at 80 ms, or 1200 ms: while the viewer is loading, the count
  // starts afresh each time.
  await wait(5000)
  result.current.previewRef.current = viewer('get /orders')
  await wait(200)
  result.current.previewRef.current = viewer('get /orders', 'get /pets')
  await wait(200)
  // Neither a new render nor more time may scroll a second time.
  rerender()
  await wait(2000)
  expect(shown()).toEqual(['get /pets'])

  act(() => stage.openOperation({ path: '/gone', method: 'get' }))
  // The viewer is loaded and lacks the operation, so the attempts run out after 1200 ms. When it
  // turns up later, nothing follows.
  await wait(2000)
  result.current.previewRef.current = viewer('get /gone')
  await wait(2000)
  expect(shown()).toEqual(['get /pets'])
})

test('nothing scrolls behind another view, and what waited follows later', async () => {
  const { stage, result } = open()
  act(() => stage.openOperation({ path: '/pets', method: 'get' }))
  // Leaving the visual view stops the timer without marking the operation as reached or missed, so
  // it is tried at once on the way back.
  act(() => result.current.setViewMode('yaml'))
  result.current.previewRef.current = viewer('get /pets')
  await wait(2000)
  expect(shown()).toEqual([])
  act(() => result.current.setViewMode('visual'))
  expect(shown()).toEqual(['get /pets'])
})

test('a proposal shows its first operation; the document then returns to its own', async () => {
  const metadata = { kind: 'operation', path: '/pets', method: 'get', pointer: '/paths/~1pets/get' } as const
  const tab = nodeTab({ id: 'pets', name: 'Pets', metadata }, 'spec')
  const { stage, result } = open(tab)
  result.current.previewRef.current = viewer('get /pets', 'post /orders')
  // The first attempt ran before the viewer was set; the second comes after 80 ms.
  await wait(80)
  const proposal = {
    cardId: '',
    summary: '',
    yaml: '',
    affectedRefs: ['POST /orders', 'GET /pets'],
    lost: { whole: [], parts: [] },
  }
  // Only the first of the affectedRefs is led to, so 'GET /pets' plays no part here.
  act(() => stage.setState({ proposalPreview: proposal }))
  // The proposal has taken the place of the tab's operation in `reached`, so that operation counts
  // as new and is scrolled to again.
  act(() => stage.setState({ proposalPreview: null }))
  expect(shown()).toEqual(['get /pets', 'post /orders', 'get /pets'])
})

test('who comes back finds the document where it was left, and what was asked for meanwhile', async () => {
  const { stage, result, unmount } = open()
  act(() => stage.openOperation({ path: '/pets', method: 'get' }))
  result.current.previewRef.current = viewer('get /pets', 'get /orders')
  await wait(80)
  unmount()
  // `reached` is kept on the stage and still holds this operation, so the new mount doesn't
  // scroll.
  const again = open(undefined, stage)
  again.result.current.previewRef.current = viewer('get /pets', 'get /orders')
  await wait(80)
  expect(shown()).toEqual(['get /pets'])
  again.unmount()

  // Asked for while no hook is mounted; the next mount finds it unreached and leads there.
  stage.openOperation({ path: '/orders', method: 'get' })
  open(undefined, stage).result.current.previewRef.current = viewer('get /pets', 'get /orders')
  await wait(80)
  expect(shown()).toEqual(['get /pets', 'get /orders'])
})
