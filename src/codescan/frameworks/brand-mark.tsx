import type { ComponentType } from 'react'

/** A sign from the collection of brand marks, drawn in the colour of its place. */
export const brandMark =
  (url: string): ComponentType<{ size: number }> =>
  ({ size }) => (
    <span
      className="kr-brand-mark"
      style={{ inlineSize: size, blockSize: size, maskImage: `url("${url}")` }}
    />
  )
