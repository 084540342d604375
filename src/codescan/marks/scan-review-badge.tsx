import { lazy, useCallback, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useFrozenDocuments } from '../../documents/use-document-store'
import type { EndpointLocation } from '../../openapi/move-operation'
import type { ReferenceOperation } from '../../reference'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { CircleAlert, CircleCheck } from '../../ui-kit/icons'
import { markOf } from '../model/scan-marks'
import './scan-review-badge.css'

const ScanIssueDialog = lazy(() => import('./scan-issue-dialog'))

const labels: Record<string, 'scanFlow.humanConfirmed' | 'scanFlow.noGaps'> = {
  complete: 'scanFlow.humanConfirmed',
  'no-gaps': 'scanFlow.noGaps',
}

interface ScanReviewBadgeProps extends EndpointLocation {
  documentId?: string | null
  /** What the operation's mark says; without one there is no badge. */
  status?: string
}

/** Says how complete an operation from source code is, and opens what is known of it. */
export function ScanReviewBadge({ documentId, path, method, status }: ScanReviewBadgeProps) {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  if (!documentId || !status) return null
  const isSettled = Object.hasOwn(labels, status)
  const label = t(isSettled ? labels[status]! : 'scanFlow.inspectIssues')
  return (
    <>
      <button
        type="button"
        className="kr-scan-badge"
        title={label}
        aria-label={label}
        data-complete={isSettled}
        onClick={() => setIsOpen(true)}
      >
        {isSettled ? <CircleCheck /> : <CircleAlert />}
      </button>
      {isOpen && (
        <ChunkErrorBoundary scope="scan-issue" loading={null}>
          <ScanIssueDialog
            documentId={documentId}
            path={path}
            method={method}
            onClose={() => setIsOpen(false)}
          />
        </ChunkErrorBoundary>
      )}
    </>
  )
}

/** The badge for the operations that a reference of the active document shows. */
export function useScanReviewBadge() {
  const documentId = useFrozenDocuments((state) => state.activeId)
  // The same for as long as it can be: each operation would redraw for a new one.
  return useCallback(
    ({ path, method, raw }: Pick<ReferenceOperation, 'path' | 'method' | 'raw'>) => (
      <ScanReviewBadge documentId={documentId} path={path} method={method} status={markOf(raw)?.status} />
    ),
    [documentId],
  )
}
