import { type PanelLimits, Splitter, type SplitterProps } from './splitter'
import { useCompactWidth } from './use-compact-width'

interface AdaptiveSplitProps extends Omit<SplitterProps, 'orientation'> {
  panels: (PanelLimits & { minSize: `${number}px` })[]
}

/** Two panels side by side, or one above the other where there is no room for both. */
export function AdaptiveSplit({ panels, ...rest }: AdaptiveSplitProps) {
  const widths = panels.map(({ minSize }) => Number.parseInt(minSize, 10))
  const { ref, compact } = useCompactWidth(widths.reduce((sum, width) => sum + width))
  return (
    <div ref={ref} className="kr-adaptive-split">
      <Splitter
        {...rest}
        orientation={compact ? 'vertical' : 'horizontal'}
        panels={compact ? panels.map(({ id }) => ({ id, minSize: 30 })) : panels}
      />
    </div>
  )
}
