import { Splitter as ArkSplitter } from '@ark-ui/react/splitter'
import { type MouseEvent, type ReactNode, type RefObject, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { classNames } from './class-names'
import { mirrorDrag } from './mirrored-drag'
import { type PanelSizes, usePersistedSplit } from './use-persisted-split'
import './splitter.css'

export interface PanelLimits {
  id: string
  /** A number is a percentage, a text such as "300px" pixels. */
  minSize?: number | string
  maxSize?: number | string
  collapsible?: boolean
  collapsedSize?: number
}

export interface SplitterProps {
  panels: PanelLimits[]
  defaultSizes?: PanelSizes
  /** Given: the caller owns the sizes. */
  sizes?: PanelSizes
  orientation?: 'horizontal' | 'vertical'
  /** Remembers the sizes in local storage, until the layout is reset. */
  storageKey?: string
  onResize?: (sizes: PanelSizes) => void
  onResizeEnd?: (sizes: PanelSizes) => void
  className?: string
  /** A `SplitterPanel`, a `SplitterHandle` and the other `SplitterPanel`. */
  children: ReactNode
}

export function Splitter({
  panels,
  defaultSizes = [50, 50],
  sizes,
  orientation = 'horizontal',
  storageKey,
  onResize,
  onResizeEnd,
  className,
  children,
}: SplitterProps) {
  const split = usePersistedSplit(storageKey, defaultSizes)
  const root = useRef<HTMLDivElement>(null)
  const size = useFreshSizes(root, sizes ?? split.sizes)

  function show(size: PanelSizes) {
    split.handleResize({ size })
    onResize?.(size)
  }

  function settle(size: PanelSizes) {
    split.handleResizeEnd({ size })
    onResizeEnd?.(size)
  }

  function resetByHandle(event: MouseEvent) {
    if (!(event.target as Element).matches('.kr-splitter-handle')) return
    show(split.defaults)
    settle(split.defaults)
  }

  return (
    <ArkSplitter.Root
      ref={root}
      className={classNames('kr-splitter', className)}
      panels={panels}
      orientation={orientation}
      size={size}
      onResize={({ size }) => show(size as PanelSizes)}
      onResizeEnd={({ size }) => settle(size as PanelSizes)}
      onDoubleClick={resetByHandle}
    >
      {children}
    </ArkSplitter.Root>
  )
}

/**
 * The machine underneath fits the sizes to the limits of the panels in each new window and goes on from there: a window
 * that was large for a while would leave a narrow sidebar. Other sizes make it begin anew, however little they differ.
 */
function useFreshSizes(root: RefObject<HTMLElement | null>, [first, second]: PanelSizes): PanelSizes {
  const [isOdd, setOdd] = useState(false)
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>
    // The machine watches the same element, in the same frame: it is done when the timer fires.
    const observer = new ResizeObserver(() => {
      clearTimeout(timer)
      timer = setTimeout(() => setOdd((odd) => !odd))
    })
    observer.observe(root.current!)
    return () => {
      clearTimeout(timer)
      observer.disconnect()
    }
  }, [root])
  const shift = isOdd ? (first < second ? 1e-6 : -1e-6) : 0
  return [first + shift, second - shift]
}

export interface SplitterPanelProps {
  id: string
  className?: string
  children?: ReactNode
}

export function SplitterPanel({ className, ...rest }: SplitterPanelProps) {
  return <ArkSplitter.Panel {...rest} className={classNames('kr-splitter-panel', className)} />
}

export interface SplitterHandleProps {
  /** The ids of the panels on both sides, joined by a colon. */
  id: `${string}:${string}`
  className?: string
  label?: string
}

export function SplitterHandle({ id, className, label }: SplitterHandleProps) {
  const { t } = useTranslation()
  const before = useRef<Element>(null)
  return (
    <ArkSplitter.ResizeTrigger
      id={id}
      className={classNames('kr-splitter-handle', className)}
      aria-label={label ?? t('baseUi.resizePanels')}
      // A drag takes the focus. Whoever was typing goes on typing there.
      onPointerDownCapture={(event) => {
        before.current = document.activeElement
        mirrorDrag(event)
      }}
      onLostPointerCapture={() => {
        if (before.current instanceof HTMLElement) before.current.focus({ preventScroll: true })
      }}
    />
  )
}
