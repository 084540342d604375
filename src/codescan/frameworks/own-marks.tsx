/*
 * Builds sign components from svg path data, with the same `size` prop that `brandMark` takes, so
 * the catalogs can mix both. One function makes the svg frame, and two shorthands choose between
 * filled shapes and outlines. Paint is `currentColor`, so a sign takes the text colour around it
 * unless a shape sets its own fill.
 */
import type { ComponentType, ReactNode } from 'react'

type Mark = ComponentType<{ size: number }>

/**
 * A stroke is measured in units of the view box, so at size 14 in a box of 24 the width 2.4
 * becomes 1.4 px.
 */
const drawn =
  (shapes: ReactNode, viewBox: string, isStroked: boolean): Mark =>
  ({ size }) => (
    <svg
      width={size}
      height={size}
      viewBox={viewBox}
      fill={isStroked ? 'none' : 'currentColor'}
      stroke={isStroked ? 'currentColor' : undefined}
      strokeWidth={isStroked ? 2.4 : undefined}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
    >
      {shapes}
    </svg>
  )

const filled = (path: string, viewBox = '0 0 24 24') => drawn(<path d={path} />, viewBox, false)
const stroked = (path: string) => drawn(<path d={path} />, '0 0 24 24', true)

// Signs of those that the collection does not have.

export const CSharpMark = stroked('M11 7.5a5 5 0 1 0 0 9M16 8.5l-1 7M20 8.5l-1 7M13.8 10.6h7.4M13.4 13.4h7.4')
export const ElysiaMark = filled('M3 4h18l-9 8zM12 12l9 8H3z')
export const StarletteMark = filled(
  'M12 2l3 6.6 7.2.8-5.4 4.8 1.6 7.1L12 17.6l-6.4 3.7 1.6-7.1L1.8 9.4 9 8.6z',
)
export const NetHttpMark = filled('M3 5h18v3H3zM3 10.5h12v3H3zM3 16h15v3H3z')
/**
 * The eyes are holes because their circles run counter-clockwise, against the outline; drawn the
 * same way round, the default nonzero fill rule would fill them.
 */
export const GorillaMark = filled(
  'M12 2c4.6 0 7.5 3.2 7.7 7.4C21.2 10 22 11.4 22 13c0 1.5-.8 2.8-2 3.4C18.7 19.9 15.8 22 12 22s-6.7-2.1-8-5.6c-1.2-.6-2-1.9-2-3.4 0-1.6.8-3 2.3-3.6C4.5 5.2 7.4 2 12 2zM8.5 9a1.5 1.5 0 1 0 0 3 1.5 1.5 0 0 0 0-3zm7 0a1.5 1.5 0 1 0 0 3 1.5 1.5 0 0 0 0-3z',
)
export const EchoMark = filled('M5 3h14v4H9.5v3H17v4H9.5v3H19v4H5z')
export const FiberMark = filled('M14 2L4 14h7l-1 8 10-12h-7z')
/**
 * `h.01` is a line of almost no length, which the round caps turn into a dot.
 */
export const JaxRsMark = stroked('M4 12h.01M8 12h6M11 8l4 4-4 4M20 6v12')
export const MicronautMark = stroked(
  'M12 12c0-1.3 2-1.3 2 .5 0 2.5-4.5 2.5-4.5-.8 0-4.2 7.5-4.2 7.5.8 0 6-10.5 6-10.5-1C6.5 4.5 20 4 20 12.5',
)
export const FastEndpointsMark = filled('M3 4l9 8-9 8zM12 4l9 8-9 8z')
export const AxumMark = filled('M1 8c5 0 8 1 11 4 3-3 6-4 11-4-2 5-6 7-11 7S3 13 1 8zM10 17h4l-2 4z')
export const SlimMark = stroked(
  'M18 6.5C16.5 4.5 14.5 4 12 4 8.5 4 6 5.5 6 8c0 5 12 3 12 8 0 2.5-2.5 4-6 4-2.5 0-4.5-.5-6-2.5',
)

/** A word of two greens. */
export const ChiMark = drawn(
  <>
    <path
      fill="#3fa45b"
      d="M22 20a14 14 0 1 0 0 24v-8a7 7 0 1 1 0-8zM26 8h7v12a10 10 0 0 1 14 9v15h-7V30c0-5-7-5-7 0v14h-7z"
    />
    <path fill="#8bd06a" d="M51 20h7v24h-7zM51 10h7v7h-7z" />
  </>,
  '0 0 60 52',
  false,
)
