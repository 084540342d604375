/*
 * Looks up one operation of a stored document when it mounts, and shows either a notice that it
 * has changed or a dialog for working on it. The dialog follows the shared live state under the
 * issue's key: with a run it shows only the review panel, without one the findings beside an
 * editor. Unsaved edits reported by the editor hide the close button and switch off Escape.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { textOf } from '../../base/record'
import { formatOperationRef } from '../../openapi/operation-ref'
import { Modal } from '../../ui-kit/modal'
import { Notice } from '../../ui-kit/notice'
import { GapReviewPanel } from '../gaps/gap-review-panel'
import { ScanOperationInspector } from '../operation/scan-operation-inspector'
import { IssueFindings } from './issue-findings'
import {
  atRest,
  issueKey,
  leaveIssue,
  openIssue,
  resumeIssue,
  type ScanIssue,
  saveIssue,
  useLiveIssues,
} from './scan-issue'
import type { OperationPlace } from './write-operation'
import '../result/details.css'
import './scan-issue-dialog.css'

interface ScanIssueDialogProps extends OperationPlace {
  onClose: () => void
}

/** What is known of an operation that came from code, and the ways to complete it. */
export default function ScanIssueDialog({ onClose, ...place }: ScanIssueDialogProps) {
  const { t } = useTranslation()
  // The initializer runs once, so the dialog keeps the operation as it was when opened. Saving
  // compares against that snapshot, and its stable identity keeps the effect below from repeating.
  const [issue] = useState(() => openIssue(place))
  if (issue) return <IssueDialog issue={issue} onClose={onClose} />
  return (
    <Modal open onClose={onClose} title={formatOperationRef(place.method, place.path)}>
      <Notice variant="danger">{t('protocolDocs.changed')}</Notice>
    </Modal>
  )
}

function IssueDialog({ issue, onClose }: { issue: ScanIssue; onClose: () => void }) {
  const { document, operation, path, method } = issue
  // `atRest` is one shared object; a new literal here would look like a change at every read.
  const { isReading, error, run } = useLiveIssues((issues) => issues[issueKey(issue)] ?? atRest)
  const [isDirty, setIsDirty] = useState(false)
  useEffect(() => void resumeIssue(issue).catch(() => {}), [issue])
  return (
    <Modal
      open
      size="xl"
      title={textOf(operation.summary) || textOf(operation.operationId) || formatOperationRef(method, path)}
      onClose={onClose}
      hideClose={isDirty}
      closeOnEscape={!isDirty}
      closeOnInteractOutside={false}
      scroll={false}
    >
      {error && <Notice variant="danger">{error}</Notice>}
      {run ? (
        <GapReviewPanel review={run} onBack={() => leaveIssue(issue)} onDone={onClose} />
      ) : (
        <div className="kr-scan-issue">
          <IssueFindings issue={issue} isDirty={isDirty} onDone={onClose} />
          <ScanOperationInspector
            document={document}
            path={path}
            method={method}
            disabled={isReading}
            onDirtyChange={setIsDirty}
            onSave={async (edited) => {
              // A rejected save skips `onClose`, so the dialog stays open.
              await saveIssue(issue, edited)
              onClose()
            }}
          />
        </div>
      )}
    </Modal>
  )
}
