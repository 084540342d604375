import { useState } from 'react'
import { Splitter, type SplitterProps } from '../../ui-kit/splitter'
import type { PanelSizes } from '../../ui-kit/use-persisted-split'

export interface ResizableSplitProps extends Omit<SplitterProps, 'sizes' | 'storageKey'> {
  size: PanelSizes
}

/**
 * Follows a drag by itself, so that nothing but the split is drawn anew on the way. Another `size` from outside wins
 * over what the user has dragged to.
 */
export function ResizableSplit({ size, onResize, ...split }: ResizableSplitProps) {
  const [given, setGiven] = useState(size)
  const [sizes, setSizes] = useState(size)
  if (given[0] !== size[0] || given[1] !== size[1]) {
    setGiven(size)
    setSizes(size)
  }
  return (
    <Splitter
      {...split}
      sizes={sizes}
      onResize={(dragged) => {
        setSizes(dragged)
        onResize?.(dragged)
      }}
    />
  )
}
