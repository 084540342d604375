import { useTranslation } from 'react-i18next'
import type { FileChange, ReviewWorkspace } from '../model/records'
import { blockId, useReadMarks } from '../progress/read-marks'
import { lineOfHunk } from './block-header'

interface ChangeMapProps {
  workspace: ReviewWorkspace
  change: FileChange
  starts: readonly number[]
  rowCount: number
  block: number
  onBlock: (block: number) => void
}

/** Where in the file its changes are, beside the scroll bar. Keys go from one to the next without it. */
export function ChangeMap({ workspace, change, starts, rowCount, block, onBlock }: ChangeMapProps) {
  const { t } = useTranslation()
  const marks = useReadMarks((state) => state.marks)
  return (
    <nav className="kr-change-map" aria-label={t('qualityReview.blocks', { count: starts.length })}>
      {starts.map((start, index) => {
        const isRead = marks[blockId(workspace, change, index)]
        const label = `${t('qualityReview.block', { index: index + 1 })} · L${lineOfHunk(change.hunks[index]!)}`
        return (
          <button
            key={start}
            type="button"
            tabIndex={-1}
            aria-label={label}
            aria-current={index === block ? 'location' : undefined}
            title={isRead ? `${label} ✓` : label}
            data-read={isRead}
            style={{ top: `calc(8px + (100% - 32px) * ${start / Math.max(rowCount - 1, 1)})` }}
            onClick={() => onBlock(index)}
          />
        )
      })}
    </nav>
  )
}
