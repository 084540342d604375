/*
 * Draws grey placeholder shapes for content that is still loading. `SkeletonText` stacks
 * `Skeleton` blocks like the lines of a paragraph, the last one shorter. Both are hidden from
 * assistive technology, so the caller has to announce the loading in another way.
 */
import type { CSSProperties } from 'react'
import { classNames } from './class-names'
import './skeleton.css'

/** A number means pixels. */
type Length = number | string

export interface SkeletonProps {
  width?: Length
  height?: Length
  radius?: Length
  /**
   * Wins over `radius`. Only with equal width and height is the result round, otherwise it is an
   * ellipse.
   */
  circle?: boolean
  className?: string
  /**
   * Spread last, so it overrides the measures given as props.
   */
  style?: CSSProperties
}

/** A grey block in the place of what is still loading. */
export function Skeleton({ width, height, radius, circle = false, className, style }: SkeletonProps) {
  return (
    <span
      aria-hidden="true"
      className={classNames('kr-skeleton', className)}
      style={{ width, height, borderRadius: circle ? '50%' : radius, ...style }}
    />
  )
}

export interface SkeletonTextProps {
  lines?: number
  lineHeight?: number
  gap?: number
  lastLineWidth?: Length
  className?: string
  style?: CSSProperties
}

export function SkeletonText({
  lines = 3,
  lineHeight = 12,
  gap = 8,
  lastLineWidth = '70%',
  className,
  style,
}: SkeletonTextProps) {
  // With 0 or fewer lines one is still drawn; being also the last, it gets `lastLineWidth`.
  const count = Math.max(1, lines)
  return (
    <span aria-hidden="true" className={classNames('kr-skeleton-text', className)} style={{ gap, ...style }}>
      {Array.from({ length: count }, (_, line) => (
        <Skeleton key={line} height={lineHeight} width={line === count - 1 ? lastLineWidth : '100%'} />
      ))}
    </span>
  )
}
