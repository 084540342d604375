/*
 * Shows the outcome of a scan and lets its operations be reviewed and corrected before import.
 * Nearly everything on screen is worked out during render from the scan and its result, and the
 * component keeps no state of its own. Reviews, saved edits and left-out routes go straight to the
 * functions of the live scan, whose next state comes back through the props. The two callbacks
 * only carry the editing state upwards, because the dialog around this step owns the footer with
 * the import buttons.
 */
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { connectModel, useAiBackend } from '../../ai/ai-backend'
import type { WorkspaceDocument } from '../../documents/workspace-document'
import { ownMember } from '../../openapi/document'
import { getOperation } from '../../openapi/path-item'
import { RequestMark } from '../../request/request-mark'
import { Button } from '../../ui-kit/button'
import { CircleCheck } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import { reportFrameworkLabel } from '../frameworks/catalogs'
import { compareSidecars, unchangedRoutes } from '../model/compare-sidecars'
import type { ScanResult } from '../model/records'
import { referenceOf } from '../model/routes'
import { spelledAs } from '../model/spelled-paths'
import { ScanComparison } from '../result/scan-comparison'
import { ScanReviewWorkspace } from '../result/scan-review-workspace'
import { UnresolvedFindings } from '../result/unresolved-findings'
import { FolderPath } from './folder-path'
import { addLeftOut, type LiveScan, reviewGaps, saveOperation } from './live-scan'

interface ResultStepProps {
  scan: LiveScan
  result: ScanResult
  /** The document that can be brought up to date. */
  target: WorkspaceDocument | undefined
  /**
   * While this is true, ScanDialog takes the whole result footer away, so no import or change of
   * folder can start in the middle of an edit.
   */
  onEditingChange: (isEditing: boolean) => void
  /**
   * ScanDialog disables its footer buttons and the choice of a service while this is true, and it
   * also hides the close button and ignores Escape.
   */
  onDirtyChange: (isDirty: boolean) => void
}

/** What was found, to be read, completed and corrected before it becomes a document. */
export function ResultStep({ scan, result, target, onEditingChange, onDirtyChange }: ResultStepProps) {
  const { t } = useTranslation()
  // An undefined backend also counts as having a model, so the notice that offers to connect one
  // shows only once the kind is really 'none'.
  const hasModel = useAiBackend(({ backend }) => backend?.kind !== 'none')
  const { project, report, document, sidecar, documentValid } = result
  const { previousSidecar } = scan
  // The counts come from comparing the previous sidecar with the new one, not from comparing
  // documents. An edit made by hand in the document therefore does not appear as a change of the
  // code.
  const { added, changed, removed } = useMemo(
    () => compareSidecars(previousSidecar, sidecar),
    [previousSidecar, sidecar],
  )
  // References of the routes that are unchanged since the previous sidecar, which the workspace
  // gets as already known. The set is empty without a target or without both sidecars, so in a
  // first scan nothing counts as known. Each route is compared under its own path and only then
  // respelled as the document writes it; respelling first would look for a reference that the
  // unchanged set may not hold.
  const known = useMemo(() => {
    if (!target || !previousSidecar || !sidecar) return new Set<string>()
    const spelled = spelledAs(document)
    const unchanged = unchangedRoutes(previousSidecar, sidecar)
    return new Set(
      sidecar.routes
        .filter((route) => unchanged.has(referenceOf(route)))
        .map((route) => referenceOf({ ...route, path: spelled(route.path) })),
    )
  }, [target, previousSidecar, sidecar, document])
  // Routes that the code has lost but the document still describes. If the code drops /old while
  // the document keeps its GET, /old is listed; once the document lacks that operation too, it is
  // not. The path has to be respelled first, because the lookup goes by the document's own keys.
  const kept = useMemo(() => {
    const spelled = spelledAs(document)
    return removed.filter(({ method, path }) =>
      getOperation(ownMember(document.paths, spelled(path)), method),
    )
  }, [removed, document])
  // Operations may come without differences, hence the default. The list below asserts that the
  // field is present and relies on this filter for it.
  const differing = project.operations.filter(({ differences = [] }) => differences.length > 0)
  // Moved routes are taken off both the added and the removed count, so that a move is not
  // announced as one new and one lost route.
  const moved = scan.start?.moved ?? 0
  // With 3 added, 0 changed, 2 removed and 2 moved, only "1 new" is left: the zero and the false
  // entries are dropped by the filter, and an empty list shows no notice at all.
  const differences = [
    added > moved && t('codeScan.diffAdded', { count: added - moved }),
    changed && t('codeScan.diffChanged', { count: changed }),
    removed.length > moved && t('codeScan.diffRemoved', { count: removed.length - moved }),
  ].filter(Boolean)

  // A scan without operations still shows its notices and facts; just the workspace is left out,
  // and the dialog keeps its import buttons disabled in that case.
  return (
    <div className="kr-scan-step">
      {scan.before && <ScanComparison before={scan.before} after={document} />}
      {scan.error && <Notice variant="danger">{scan.error}</Notice>}
      {project.operations.length === 0 && <Notice variant="warning">{t('codeScan.noRoutes')}</Notice>}
      {!documentValid && <Notice variant="warning">{t('codeScan.invalidDocument')}</Notice>}
      {differences.length > 0 && <Notice title={differences.join(' · ')} />}
      {target && <p>{t('codeScan.mergeTarget', { name: target.name })}</p>}
      <div className="kr-scan-facts">
        <FolderPath path={scan.root} />
        <span>{t('codeScan.filesScanned', { count: report.filesScanned })}</span>
        {report.frameworks.map((id) => (
          <span key={id}>{reportFrameworkLabel(id)}</span>
        ))}
        <span data-tone="success">
          <CircleCheck aria-hidden="true" />
          {t('codeScan.confirmed', { count: report.routesConfirmed })}
        </span>
        {report.gaps.length > 0 && (
          <span data-tone="warning">{t('codeScan.partial', { count: report.gaps.length })}</span>
        )}
        {project.components.length > 0 && (
          <span>{t('codeScan.components', { count: project.components.length })}</span>
        )}
      </div>
      {differing.length > 0 && (
        <section className="kr-scan-routes-beside">
          <strong>{t('codeScan.codeDiffers')}</strong>
          <ul>
            {differing.map((operation) => (
              <li key={referenceOf(operation)}>
                <RequestMark protocol="http" method={operation.method} />
                <code>{operation.path}</code>
                <code>{operation.differences!.join(', ')}</code>
              </li>
            ))}
          </ul>
        </section>
      )}
      {scan.leftOut.length > 0 && (
        <section className="kr-scan-routes-beside">
          <strong>{t('codeScan.leftOutTitle')}</strong>
          <ul>
            {scan.leftOut.map((operation) => (
              <li key={referenceOf(operation)}>
                <RequestMark protocol="http" method={operation.method} />
                <code>{operation.path}</code>
                <Button size="xs" onClick={() => void addLeftOut(operation)}>
                  {t('codeScan.addLeftOut')}
                </Button>
              </li>
            ))}
          </ul>
        </section>
      )}
      {project.operations.length > 0 && (
        <ScanReviewWorkspace
          operations={project.operations}
          document={document}
          reviews={result.gapReviews ?? []}
          known={known}
          onReview={reviewGaps}
          onEdit={saveOperation}
          onEditingChange={onEditingChange}
          onDirtyChange={onDirtyChange}
        />
      )}
      <UnresolvedFindings findings={project.unresolved} />
      {kept.length > 0 && (
        <section className="kr-scan-routes-beside">
          <strong>{t('codeScan.removedTitle')}</strong>
          <ul>
            {kept.map(({ key, method, path }) => (
              <li key={key}>
                <RequestMark protocol="http" method={method} />
                <code>{path}</code>
              </li>
            ))}
          </ul>
        </section>
      )}
      {!hasModel && (
        <Notice action={{ label: t('aiModel.connect'), onClick: connectModel }}>
          {t('codeScan.aiNoModel')}
        </Notice>
      )}
    </div>
  )
}
