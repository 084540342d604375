import { measureElement, useVirtualizer } from '@tanstack/react-virtual'
import {
  type ReactNode,
  type Ref,
  startTransition,
  useCallback,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { flushSync } from 'react-dom'
import type { ReferenceOperation } from './model/operations'
import { useKeptPlace } from './use-kept-place'

export interface OperationListHandle {
  /** At once: on the way there, everything would have to be built. */
  scrollTo(operation: ReferenceOperation): void
  /** The operation that the reader has come to. */
  getReached(): ReferenceOperation | undefined
}

/** What a list must at least hold to be built only where the reader is. */
const virtualAbove = 80
const estimateSize = () => 600
const sectionsAtOnce = 4
/** Room between the top of the view and a section that was scrolled to. */
const scrollPadding = 24
/** A section counts as reached once its top is this near to the top of the view. */
export const reach = 64

interface OperationListProps {
  ref: Ref<OperationListHandle>
  operations: ReferenceOperation[]
  /** The element that scrolls. */
  region: HTMLElement
  renderOperation: (
    operation: ReferenceOperation,
    place?: { ref: Ref<HTMLElement>; 'data-index': number },
  ) => ReactNode
}

export const OperationList = (props: OperationListProps) =>
  props.operations.length > virtualAbove ? <VirtualList {...props} /> : <WholeList {...props} />

/** Every section stands in the page, so that the browser's own search and printing find it. */
function WholeList({ ref, operations, region, renderOperation }: OperationListProps) {
  const [built, setBuilt] = useState(sectionsAtOnce)
  useEffect(() => {
    // The others follow while the reader reads; typing and scrolling come first.
    if (built < operations.length) startTransition(() => setBuilt(built + sectionsAtOnce))
  }, [built, operations])

  const [target, setTarget] = useState<{ id: string }>()
  useLayoutEffect(() => {
    if (!target) return
    const section = region.querySelector(`[data-op-section="${CSS.escape(target.id)}"]`)
    // A part of the one above will be seen. It takes its true height now, or it would push this one down later.
    const above = section?.previousElementSibling
    if (above instanceof HTMLElement) above.dataset.above = ''
    const scroll = () => section?.scrollIntoView()
    scroll()
    const frame = requestAnimationFrame(scroll)
    return () => cancelAnimationFrame(frame)
  }, [target, region])

  const restorePlace = useKeptPlace(region, reach)
  useImperativeHandle(ref, () => ({
    scrollTo({ id }) {
      setBuilt(operations.length)
      setTarget({ id })
    },
    getReached() {
      restorePlace()
      return operations[reachedSection(region)]
    },
  }))
  return operations.slice(0, built).map((operation) => renderOperation(operation))
}

function VirtualList({ ref, operations, region, renderOperation }: OperationListProps) {
  const list = useRef<HTMLDivElement>(null)
  const [top, setTop] = useState(0)
  // A new function would have every section measured anew.
  const getItemKey = useCallback(
    (index: number) => `${operations[index]!.method} ${operations[index]!.path}`,
    [operations],
  )
  const virtualizer = useVirtualizer({
    count: operations.length,
    getScrollElement: () => region,
    getItemKey,
    estimateSize,
    // Hidden, sections have no height: they keep the one they had, else a return would find another operation.
    measureElement: (element, entry, instance) =>
      region.clientHeight === 0
        ? (instance.measurementsCache[instance.indexFromElement(element)]?.size ?? estimateSize())
        : measureElement(element, entry, instance),
    overscan: 2,
    scrollMargin: top,
    scrollPaddingStart: scrollPadding,
    useFlushSync: false,
  })

  const measured = useRef(0)
  const isHidden = useRef(false)
  /** What is read, and how much of it stands above the view. */
  const reading = useRef<{ id: string; from: number }>(undefined)
  const latest = useRef(operations)
  latest.current = operations
  const goOn = useCallback(() => {
    const { id, from = 0 } = reading.current ?? {}
    const item = virtualizer.measurementsCache[latest.current.findIndex((operation) => operation.id === id)]
    if (!item || region.clientHeight === 0) return
    region.scrollTop = item.start + measured.current - virtualizer.options.scrollMargin + from
    // Sections that are measured meanwhile would else lead back to where the reader was.
    region.dispatchEvent(new Event('scroll'))
  }, [region, virtualizer])
  const measureTop = useCallback(() => {
    // Hidden, it has no place, and may change.
    if (region.clientHeight === 0) {
      isHidden.current = true
      return
    }
    const above = list.current!.getBoundingClientRect().top - region.getBoundingClientRect().top
    const now = Math.round(above + region.scrollTop)
    const isMoved = now !== measured.current || isHidden.current
    measured.current = now
    isHidden.current = false
    setTop(now)
    if (isMoved) goOn()
  }, [region, goOn])
  // Whatever stands above the list moves it: an image of the introduction that arrives late, for one.
  useLayoutEffect(() => {
    measureTop()
    const sizes = new ResizeObserver(measureTop)
    for (const element of [region, list.current!.previousElementSibling]) {
      if (element) sizes.observe(element)
    }
    return () => sizes.disconnect()
  }, [region, measureTop])

  useImperativeHandle(ref, () => ({
    scrollTo(operation) {
      // Hidden until now, it had no place.
      measureTop()
      const jump = () => virtualizer.scrollToIndex(operations.indexOf(operation), { align: 'start' })
      const build = () => flushSync(() => region.dispatchEvent(new Event('scroll')))
      jump()
      // The sections above take their true heights once they are built, so where to jump shows only then. What belongs
      // there is built before anything is painted, too: until then a long section above would fill the view.
      queueMicrotask(() => {
        build()
        jump()
        build()
      })
    },
    // The page may show the sections of a moment ago; the virtualiser knows which ones belong here.
    getReached: () => operations[virtualizer.getVirtualItemForOffset(region.scrollTop + reach)?.index ?? 0],
  }))

  // Scrolling may run ahead of the page's code: what is built then stops at the edge of the view instead of leaving it.
  const sections = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const { style, offsetHeight } = sections.current!
    style.top = style.bottom = `${Math.min(0, region.clientHeight - offsetHeight)}px`
  })

  const items = virtualizer.getVirtualItems()
  // Others may have come or gone above, or this one may stand elsewhere by a new name: its reader goes on in it.
  useLayoutEffect(goOn, [operations, goOn])
  useLayoutEffect(() => {
    if (region.clientHeight === 0 || isHidden.current) return
    const item = virtualizer.getVirtualItemForOffset(region.scrollTop + reach)
    const isBelow = item && region.scrollTop + reach >= item.start
    reading.current = isBelow
      ? { id: operations[item.index]!.id, from: region.scrollTop - item.start }
      : undefined
  })
  return (
    <div ref={list} style={{ height: virtualizer.getTotalSize(), overflowAnchor: 'none' }}>
      <div style={{ height: (items[0]?.start ?? top) - top }} />
      <div ref={sections} style={{ position: 'sticky' }}>
        {items.map(({ index }) =>
          renderOperation(operations[index]!, { ref: virtualizer.measureElement, 'data-index': index }),
        )}
      </div>
    </div>
  )
}

/** The last section that begins above the line, found by halving; else the first. */
function reachedSection(region: HTMLElement): number {
  const sections = region.querySelectorAll('[data-op-section]')
  const line = region.getBoundingClientRect().top + reach
  let [low, high] = [0, sections.length - 1]
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if (sections[middle]!.getBoundingClientRect().top <= line) low = middle
    else high = middle - 1
  }
  return low
}
