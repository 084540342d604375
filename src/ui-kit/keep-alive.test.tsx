// @vitest-environment jsdom
import { act, cleanup, render } from '@testing-library/react'
import { useEffect } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { create } from 'zustand'
import { createFrozenSelector, KeepAlive, useKeepAliveVisible } from './keep-alive'

afterEach(cleanup)

test('a view mounts when first shown, then stays and sleeps while hidden', () => {
  const onMount = vi.fn()
  function View({ text }: { text: string }) {
    useEffect(onMount, [])
    return text
  }
  const page = (visible: boolean, text: string) => (
    <KeepAlive visible={visible}>
      <View text={text} />
    </KeepAlive>
  )
  const { container, rerender } = render(page(false, 'one'))
  const shown = () => [container.textContent, (container.firstChild as HTMLElement).style.display]
  // Hidden from the first render, the container's div is there but empty: the view isn't mounted
  // until it is shown.
  expect(shown()).toEqual(['', 'none'])
  rerender(page(true, 'two'))
  expect(shown()).toEqual(['two', 'contents'])
  rerender(page(false, 'three'))
  // The text "three" never reaches the view. While hidden, the memo around the children counts
  // them as unchanged, so the DOM keeps "two" until the next showing brings "four".
  expect(shown()).toEqual(['two', 'none'])
  rerender(page(true, 'four'))
  expect(shown()).toEqual(['four', 'contents'])
  // The effect has no dependencies, so a second call would mean that hiding had unmounted the view
  // and lost its state.
  expect(onMount).toHaveBeenCalledTimes(1)
})

test('a hidden container hides those within it, whose stores wait', () => {
  const useCount = create(() => ({ count: 1 }))
  const useFrozenCount = createFrozenSelector(useCount)
  function View() {
    const count = useFrozenCount((state) => state.count)
    return `${useKeepAliveVisible() ? 'awake' : 'asleep'} ${count}`
  }
  // The inner container is visible throughout, so only the outer one can put the view to sleep.
  const page = (visible: boolean) => (
    <KeepAlive visible={visible}>
      <KeepAlive visible>
        <View />
      </KeepAlive>
    </KeepAlive>
  )
  const { container, rerender } = render(page(true))
  rerender(page(false))
  act(() => useCount.setState({ count: 2 }))
  // Hiding does redraw the view, as it reads the visibility from context, but the count comes from
  // the value held since it was last visible.
  expect(container.textContent).toBe('asleep 1')
  rerender(page(true))
  // The store doesn't change again here: becoming visible is enough to run the selector afresh and
  // pick up the 2.
  expect(container.textContent).toBe('awake 2')
})

test('suspended effects stop while hidden and start again', () => {
  const log: string[] = []
  function View() {
    useEffect(() => {
      log.push('start')
      return () => void log.push('stop')
    }, [])
    return null
  }
  const page = (visible: boolean) => (
    <KeepAlive visible={visible} suspendEffects>
      <View />
    </KeepAlive>
  )
  const { rerender } = render(page(true))
  rerender(page(false))
  rerender(page(true))
  expect(log).toEqual(['start', 'stop', 'start'])
})
