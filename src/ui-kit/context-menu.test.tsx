// @vitest-environment jsdom
import { act, cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, test, vi } from 'vitest'
import '../locales/i18n'
import { ContextMenu } from './context-menu'

afterEach(() => {
  cleanup()
  vi.unstubAllGlobals()
})

test('keys go on to a submenu that was opened before the menu itself had its first frame', async () => {
  const frames: FrameRequestCallback[] = []
  // Frames are collected and don't run by themselves; `push` returns the new length, which passes
  // for a request's handle.
  vi.stubGlobal('requestAnimationFrame', (run: FrameRequestCallback) => frames.push(run))
  const onSelect = vi.fn()
  const items = [{ label: 'Move to', items: [{ label: 'Pets' }, { label: 'Stores', onSelect }] }]
  render(<ContextMenu open onOpenChange={() => {}} x={0} y={0} items={items} />)
  // Takes out what the first render asked for, and leaves the array to later requests.
  const first = frames.splice(0)
  // A busy machine may hear the second key before the menu knows its submenu.
  const last = await vi.waitFor(async () => {
    await userEvent.keyboard('m{ArrowRight}')
    return screen.getByRole('menuitem', { name: 'Stores' })
  })
  // The menu's first frame comes only now, with the submenu already open, and must not take the
  // keys back from it.
  act(() => {
    for (const run of first) run(0)
  })
  await vi.waitFor(async () => {
    await userEvent.keyboard('{End}')
    expect(last.dataset.highlighted).toBeDefined()
  })
  await userEvent.keyboard('{Enter}')
  expect(onSelect).toHaveBeenCalledOnce()
})
