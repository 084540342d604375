import { Splitter as ArkSplitter } from '@ark-ui/react/splitter'
import { type MouseEvent, type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { classNames } from './class-names'
import { forgivingStorage } from './forgiving-storage'
import './splitter.css'

/** Shares of the two panels in percent. */
export type PanelSizes = [number, number]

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

const isPanelSizes = (value: unknown): value is PanelSizes =>
  Array.isArray(value) &&
  value.length === 2 &&
  value.every((size) => typeof size === 'number' && size >= 0 && size <= 100) &&
  Math.abs(value[0] + value[1] - 100) < 0.1

function storedSizes(key: string | undefined): PanelSizes | undefined {
  if (!key) return
  try {
    const value: unknown = JSON.parse(forgivingStorage.getItem(key) ?? 'null')
    return isPanelSizes(value) ? value : undefined
  } catch {
    // Not ours, or half written: the defaults serve.
  }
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
  const [defaults] = useState(defaultSizes)
  const [own, setOwn] = useState(() => storedSizes(storageKey) ?? defaults)

  useEffect(() => {
    if (!storageKey) return
    const reset = () => {
      setOwn(defaults)
      forgivingStorage.removeItem(storageKey)
    }
    window.addEventListener('korrindal:reset-layout', reset)
    return () => window.removeEventListener('korrindal:reset-layout', reset)
  }, [storageKey, defaults])

  function show(next: PanelSizes) {
    if (!sizes) setOwn(next)
    onResize?.(next)
  }

  function settle(next: PanelSizes) {
    if (!sizes) setOwn(next)
    if (!isPanelSizes(next)) return
    if (storageKey) forgivingStorage.setItem(storageKey, JSON.stringify(next))
    onResizeEnd?.(next)
  }

  function resetByHandle(event: MouseEvent) {
    if (!(event.target as Element).matches('.kr-splitter-handle')) return
    show(defaults)
    settle(defaults)
  }

  return (
    <ArkSplitter.Root
      className={classNames('kr-splitter', className)}
      panels={panels}
      orientation={orientation}
      size={sizes ?? own}
      onResize={({ size }) => show(size as PanelSizes)}
      onResizeEnd={({ size }) => settle(size as PanelSizes)}
      onDoubleClick={resetByHandle}
    >
      {children}
    </ArkSplitter.Root>
  )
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
  return (
    <ArkSplitter.ResizeTrigger
      id={id}
      className={classNames('kr-splitter-handle', className)}
      aria-label={label ?? t('baseUi.resizePanels')}
    />
  )
}
