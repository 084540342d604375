import { ChevronRight } from 'lucide-react'
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import type { PreviewNode } from '../../../request/model/preview/preview-nodes'
import { type PreviewRow, previewNodeSummary } from '../../../request/model/preview/preview-rows'
import { previewKinds } from '../../../request/model/response-texts'
import { HighlightMatches } from '../../../request/response/highlight-matches'

interface DataPreviewRowProps extends PreviewRow {
  id: string
  index: number
  top: number
  height: number
  query: string
  isMatch: boolean
  isActive: boolean
  onToggle: (id: string) => void
  onActivate: (node: PreviewNode) => void
}

export const DataPreviewRow = memo(function DataPreviewRow({
  node,
  expandable,
  expanded,
  id,
  index,
  top,
  height,
  query,
  isMatch,
  isActive,
  onToggle,
  onActivate,
}: DataPreviewRowProps) {
  const { t } = useTranslation()
  const { label, value, depth, path } = node
  const kind = previewKinds[node.kind]
  const isPlace = /^\d+$/.test(label)

  function onClick() {
    // Whoever marks a text wants to copy it.
    if (getSelection()?.type === 'Range') return
    onActivate(node)
    if (expandable) onToggle(node.id)
  }
  return (
    <tr
      id={id}
      aria-rowindex={index + 1}
      aria-level={depth + 1}
      aria-selected={isActive}
      aria-expanded={expandable ? expanded : undefined}
      title={path}
      data-match={isMatch || undefined}
      style={{ height, transform: `translateY(${top}px)` }}
      onClick={onClick}
    >
      <td style={{ paddingInlineStart: depth * 14 }}>
        <ChevronRight
          className="kr-directional"
          data-hidden={!expandable || undefined}
          aria-label={expandable ? t(`dataPreview.${expanded ? 'collapseRow' : 'expandRow'}`) : undefined}
        />
        <span data-label={isPlace ? 'place' : /^(?:@|#text$)/.test(label) ? 'attribute' : 'key'}>
          <HighlightMatches text={isPlace ? `[${label}]` : label} query={query} />
        </span>
        {expandable && <small>{previewNodeSummary(node, t)}</small>}
      </td>
      <td data-kind={kind.style}>
        <HighlightMatches text={value} query={query} />
      </td>
      <td>{kind.label}</td>
    </tr>
  )
})
