import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { groupBy } from '../../openapi/import/group-by'
import type { FileChange } from '../model/records'
import { isBlockRead, useReadMarks } from '../progress/read-marks'
import { lineOfHunk } from './block-header'
import { heightOfCode } from './code-row-list'

interface ChangeMapProps {
  change: FileChange
  starts: readonly number[]
  rowCount: number
  block: number
  onBlock: (block: number) => void
}

/** More would lie on top of each other: a long file has thousands of changes. */
const mostMarks = 200

/** Where in the file its changes are, beside the scroll bar. Keys go from one to the next without it. */
export function ChangeMap({ change, starts, rowCount, block, onBlock }: ChangeMapProps) {
  const { t } = useTranslation()
  const read = useReadMarks((state) => state.marks)
  const marks = useMemo(() => {
    const heightOf = (index: number) => starts[index]! / Math.max(rowCount - 1, 1)
    const byHeight = groupBy(starts.keys(), (index) => Math.round(heightOf(index) * mostMarks))
    return Array.from(byHeight.values(), (blocks) => {
      const first = blocks[0]!
      const label = `${t('qualityReview.block', { index: first + 1 })} · L${lineOfHunk(change.hunks[first]!)}`
      return { blocks, first, label, top: `calc(8px + (100% - 32px) * ${heightOf(first)})` }
    })
  }, [t, change, starts, rowCount])
  return (
    <nav
      className="kr-change-map"
      aria-label={t('qualityReview.blocks', { count: starts.length })}
      // Beside a few lines, not beside the empty room below them.
      style={{ maxHeight: heightOfCode(rowCount, starts.length) }}
    >
      {marks.map(({ blocks, first, label, top }) => {
        const isRead = blocks.every((index) => isBlockRead(read, change, index))
        return (
          <button
            key={first}
            type="button"
            tabIndex={-1}
            aria-label={label}
            aria-current={blocks.includes(block) ? 'location' : undefined}
            title={isRead ? `${label} ✓` : label}
            data-read={isRead}
            style={{ top }}
            onClick={() => onBlock(first)}
          />
        )
      })}
    </nav>
  )
}
