/*
 * Draws one row of the preview tree as three cells: key, value and type. The row is placed by a
 * transform, since only a window of the rows is built, and its ARIA attributes carry the place and
 * depth that the DOM cannot show. A click reports back through onActivate and, for a branch,
 * onToggle; the row itself keeps no state.
 */
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import type { PreviewCount } from '../../../request/model/preview/preview-nodes'
import type { PreviewRow } from '../../../request/model/preview/preview-tree'
import { previewKinds } from '../../../request/model/response-texts'
import { HighlightMatches } from '../../../request/response/highlight-matches'
import { ChevronRight } from '../../../ui-kit/icons'

interface DataPreviewRowProps {
  row: PreviewRow
  id: string
  /**
   * Counted from zero over the whole view, not over the built rows. It becomes aria-rowindex plus
   * one, from which copying finds the row again.
   */
  index: number
  top: number
  height: number
  query: string
  isActive: boolean
  onToggle: (id: string) => void
  onActivate: (row: PreviewRow, index: number) => void
}

/**
 * Being a Record over PreviewCount, this fails to type-check when a kind of count has no text.
 */
const countTexts: Record<PreviewCount, string> = {
  items: 'dataPreview.items',
  keys: 'dataPreview.keys',
  attributes: 'dataPreview.attributes',
  children: 'dataPreview.children',
  texts: 'dataPreview.texts',
}

/**
 * The memo helps only while both callbacks stay the same functions between renders.
 */
export const DataPreviewRow = memo(function DataPreviewRow({
  row,
  id,
  index,
  top,
  height,
  query,
  isActive,
  onToggle,
  onActivate,
}: DataPreviewRowProps) {
  const { t } = useTranslation()
  // The value may be a piece of a longer one. With start 40, 100 characters shown and length 300,
  // it begins later (40 > 0) and goes on (140 < 300), so both ends are flagged.
  const { label, value, start, length, depth, path, isItem, isBranch, isOpen } = row
  const kind = previewKinds[row.kind]

  function onClick() {
    // Whoever marks a text wants to copy it.
    if (getSelection()?.type === 'Range') return
    // A branch becomes the active row and also opens or closes; a leaf only becomes active.
    onActivate(row, index)
    if (isBranch) onToggle(row.id)
  }
  return (
    <tr
      id={id}
      aria-rowindex={index + 1}
      aria-level={depth + 1}
      aria-selected={isActive}
      aria-expanded={isBranch ? isOpen : undefined}
      title={path}
      data-match={row.isMatch || undefined}
      style={{ height, transform: `translateY(${top}px)` }}
      onClick={onClick}
    >
      <td style={{ paddingInlineStart: depth * 14 }}>
        <ChevronRight
          className="kr-directional"
          data-hidden={!isBranch || undefined}
          aria-label={isBranch ? t(`dataPreview.${isOpen ? 'collapseRow' : 'expandRow'}`) : undefined}
        />
        <span data-label={isItem ? 'place' : /^(?:@|#text$)/.test(label) ? 'attribute' : 'key'}>
          <HighlightMatches text={isItem ? `[${label}]` : label} query={query} />
        </span>
        {isBranch && (
          <small>{row.contents.map(([name, count]) => t(countTexts[name], { count })).join(' · ')}</small>
        )}
      </td>
      <td
        data-kind={kind.style}
        data-begins-later={start > 0 || undefined}
        data-goes-on={start + value.length < length || undefined}
      >
        <bdi>
          <HighlightMatches text={value} query={query} />
        </bdi>
      </td>
      <td>{kind.label}</td>
    </tr>
  )
})
