/*
 * Presents the mark that a scan left on an operation and offers three ways on: reading the handler
 * source, having a model review it, or confirming it by hand. The mark is read from the operation
 * itself, while the source and the reading flag come from a shared store under the key of the
 * issue. Unsaved edits block all three actions, and the first two also need code that can be read.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { listOf, textOf } from '../../base/record'
import { timeText } from '../../locales/written'
import { Button } from '../../ui-kit/button'
import { Checkbox } from '../../ui-kit/checkbox'
import { FileCode, Sparkles } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import { VisibleText } from '../../ui-kit/visible-text'
import { placeText } from '../model/place-text'
import { markOf } from '../model/scan-marks'
import { untypedSchemaLocations } from '../model/untyped-schema-locations'
import { CodeDifferences } from '../result/code-differences'
import { GapList } from '../result/gap-list'
import {
  atRest,
  confirmIssue,
  hasCode,
  issueKey,
  readHandler,
  reviewIssue,
  type ScanIssue,
  useLiveIssues,
} from './scan-issue'

interface IssueFindingsProps {
  issue: ScanIssue
  /** There are edits beside it that nobody has saved. */
  isDirty: boolean
  /**
   * Called after the new status has been stored, not after a failed attempt.
   */
  onDone: () => void
}

/** What the scan has left open, and who has looked at it since. */
export function IssueFindings({ issue, isDirty, onDone }: IssueFindingsProps) {
  const { t } = useTranslation()
  const { operation, document } = issue
  // The fallback is one shared constant, because a selector that built a new object each time
  // would look like a change on every check of the store.
  const { isReading, found } = useLiveIssues((issues) => issues[issueKey(issue)] ?? atRest)
  const [isAcknowledged, setIsAcknowledged] = useState(false)
  const [error, setError] = useState('')
  // An operation without a mark yields an empty object here, so it has no source or model and
  // counts as unconfirmed.
  const { source, ai, status, ...mark } = markOf(operation) ?? {}
  const gaps = listOf(mark.gaps).map(textOf)
  const differences = listOf(mark.differences).map(textOf)
  // Decides which way the last button works: a complete operation goes back to needing review
  // without further ado, any other must have its checkbox ticked first.
  const isConfirmed = status === 'complete'
  const canRead = hasCode(document)
  const isBusy = isDirty || isReading

  function confirm() {
    // confirmIssue throws when it refuses, for example because the operation has changed since the
    // dialog opened. The message is then shown and the dialog stays open.
    try {
      confirmIssue(issue)
      onDone()
    } catch (failure) {
      setError(errorText(failure))
    }
  }

  return (
    <aside>
      <h3>{t('scanFlow.inspectIssues')}</h3>
      {error && <Notice variant="danger">{error}</Notice>}
      {source?.file && <code>{placeText(source)}</code>}
      {found ? (
        <pre className="kr-scan-code">
          <VisibleText>{found.review.request.handlerSource}</VisibleText>
        </pre>
      ) : (
        canRead && (
          <Button
            size="xs"
            leadingIcon={<FileCode />}
            disabled={isBusy}
            onClick={() => void readHandler(issue)}
          >
            {t('codeScan.reviewViewSource')}
          </Button>
        )
      )}
      {ai && (
        <span>
          {ai.model} · {timeText(ai.at, 'moment')}
        </span>
      )}
      <CodeDifferences places={differences} />
      {gaps.length === 0 && differences.length === 0 && untypedSchemaLocations(operation).length === 0 ? (
        <p>{t('scanFlow.noGaps')}</p>
      ) : (
        <GapList gaps={gaps} operation={operation} />
      )}
      <Button
        leadingIcon={<Sparkles />}
        loading={isReading}
        disabled={isDirty || !canRead}
        onClick={() => void reviewIssue(issue)}
      >
        {t(isReading ? 'codeScan.scanning' : 'scanFlow.aiReview')}
      </Button>
      {!canRead && <Notice>{t('scanFlow.rescanRequired')}</Notice>}
      {!isConfirmed && (
        <label>
          <Checkbox
            checked={isAcknowledged}
            disabled={isBusy}
            onChange={({ target }) => setIsAcknowledged(target.checked)}
          />
          {t('scanFlow.statusHint')}
        </label>
      )}
      <Button disabled={isBusy || !(isConfirmed || isAcknowledged)} onClick={confirm}>
        {t(isConfirmed ? 'codeScan.markNeedsReview' : 'scanFlow.confirmHuman')}
      </Button>
      <details className="kr-scan-details">
        <summary>{t('scanFlow.aiReview')}</summary>
        <p>{t('scanFlow.privacy')}</p>
      </details>
    </aside>
  )
}
