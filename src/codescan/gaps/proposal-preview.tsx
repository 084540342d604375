/*
 * Builds a route document from each of two versions of an operation and shows the pair as a JSON
 * diff, or one of them as rendered documentation. Two pieces of local state steer this: mode picks
 * the view, and side picks the version, which matters in documentation mode alone.
 */
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { OperationDocumentation } from '../../reference/definition/operation-documentation'
import { SegmentedControl } from '../../ui-kit/segmented-control'
import type { ScanOperation, ScanProject } from '../model/records'
import { addressOf } from '../model/right-addresses'
import { routeDocument } from '../model/route-document'
import { JsonDiff } from '../result/json-diff'

interface ProposalPreviewProps {
  project: ScanProject
  before: ScanOperation
  after: ScanOperation
  /**
   * Changes just the wording of the label for the later version; the caller has already chosen
   * which operation after is.
   */
  isAccepted: boolean
}

/** An operation with and without what a model proposes: its text side by side, or as documentation. */
export function ProposalPreview({ project, before, after, isAccepted }: ProposalPreviewProps) {
  const { t } = useTranslation()
  const [mode, setMode] = useState('diff')
  const [side, setSide] = useState('after')
  // Switching mode or side reuses both documents, as long as the caller passes the same objects.
  // The keys must equal the values of side, because documents[side] looks the document up by them.
  const documents = useMemo(
    () => ({ before: routeDocument(project, before), after: routeDocument(project, after) }),
    [project, before, after],
  )
  const afterLabel = t(isAccepted ? 'codeScan.afterCompletion' : 'codeScan.proposedChanges')
  return (
    <section className="kr-gap-preview">
      <header>
        <SegmentedControl
          ariaLabel={t('scanFlow.previewMode')}
          value={mode}
          onValueChange={setMode}
          options={[
            { value: 'diff', label: t('scanFlow.diffMode') },
            { value: 'document', label: t('scanFlow.documentMode') },
          ]}
        />
        {mode === 'document' && (
          <SegmentedControl
            value={side}
            onValueChange={setSide}
            options={[
              { value: 'before', label: t('codeScan.beforeCompletion') },
              { value: 'after', label: afterLabel },
            ]}
          />
        )}
      </header>
      {mode === 'diff' ? (
        <JsonDiff {...documents} afterLabel={afterLabel} />
      ) : (
        <OperationDocumentation
          document={documents[side as keyof typeof documents]}
          path={addressOf(side === 'after' ? after : before)}
          method={after.method}
        />
      )}
    </section>
  )
}
