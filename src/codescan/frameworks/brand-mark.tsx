import type { ComponentType } from 'react'

/** One of `marks/`, which come from Simple Icons (CC0), drawn in the colour of its place. */
export const brandMark =
  (url: string): ComponentType<{ size: number }> =>
  ({ size }) => (
    <span
      className="kr-brand-mark"
      style={{ inlineSize: size, blockSize: size, maskImage: `url("${url}")` }}
    />
  )
