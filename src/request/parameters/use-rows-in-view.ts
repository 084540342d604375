import { type RefObject, startTransition, useLayoutEffect, useState } from 'react'

const beyond = 6

const scrollParent = (element: Element): Element => {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent
  }
  return document.documentElement
}

/** The rows worth building of a list that stands somewhere in a scrolling pane. */
export function useRowsInView(list: RefObject<HTMLElement | null>, count: number, rowHeight: number) {
  const [range, setRange] = useState({ start: 0, end: 12 })

  useLayoutEffect(() => {
    const pane = scrollParent(list.current!)
    const measure = () => {
      if (!list.current) return
      const view = pane.getBoundingClientRect()
      const { top } = list.current.getBoundingClientRect()
      const first = Math.floor((view.top - top) / rowHeight)
      const last = Math.ceil((view.bottom - top) / rowHeight)
      // In steps: a wheel that turns by a row changes nothing.
      const start = Math.max(0, Math.floor((first - beyond) / beyond) * beyond)
      const end = Math.max(start + beyond, Math.ceil((last + beyond) / beyond) * beyond)
      // Many rows are built in slices, so that no key has to wait for them.
      startTransition(() =>
        setRange((now) => (now.start === start && now.end === end ? now : { start, end })),
      )
    }
    measure()
    const sizes = new ResizeObserver(measure)
    sizes.observe(pane)
    sizes.observe(list.current!)
    pane.addEventListener('scroll', measure, { passive: true })
    return () => {
      sizes.disconnect()
      pane.removeEventListener('scroll', measure)
    }
  }, [list, rowHeight])

  return { start: Math.min(range.start, count), end: Math.min(range.end, count) }
}
