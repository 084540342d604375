/*
 * Lays out the route tree beside an inspector for the operation that is open. The only selection
 * state is a reference string; the operation itself and its handler source are derived from the
 * props on each render, so a saved edit shows up without being copied into state. Saving,
 * reviewing and dirty tracking are passed on to the parent through callbacks.
 */
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import { ownMember } from '../../openapi/document'
import { getOperation } from '../../openapi/path-item'
import { EmptyState } from '../../ui-kit/empty-state'
import type { GapReview, ScanOperation } from '../model/records'
import { inPathOrder, referenceOf } from '../model/routes'
import { ScanOperationInspector } from '../operation/scan-operation-inspector'
import { CodeDifferences } from './code-differences'
import { GapList } from './gap-list'
import { HandlerSource } from './handler-source'
import { RouteTree } from './route-tree'
import './scan-review-workspace.css'

interface ScanReviewWorkspaceProps {
  operations: readonly ScanOperation[]
  document: OpenApiDocument
  /** The operations that a model can be asked about. */
  reviews: readonly GapReview[]
  /**
   * Handed on to the route tree as it is; nothing here reads it.
   */
  known: ReadonlySet<string>
  /**
   * Takes a set of references, in the form that referenceOf builds, and not the operations
   * themselves.
   */
  onReview: (references: ReadonlySet<string>) => void
  /**
   * The first argument is the operation as it was listed, the second the edited OpenAPI operation,
   * so the parent can find which one to replace.
   */
  onEdit: (operation: ScanOperation, edited: Operation) => Promise<void>
  onEditingChange: (isEditing: boolean) => void
  onDirtyChange: (isDirty: boolean) => void
}

/** All operations that were found, and one of them beside its code. */
export function ScanReviewWorkspace(props: ScanReviewWorkspaceProps) {
  const { operations, document, reviews, onReview, onEdit, onEditingChange } = props
  const { t } = useTranslation()
  const sorted = useMemo(() => inPathOrder(operations), [operations])
  // Keyed by the same reference as the operations, so one string finds both an operation and its
  // review. An operation without a review has no entry.
  const reviewable = useMemo(() => new Map(reviews.map((review) => [referenceOf(review), review])), [reviews])
  // The initialiser runs once, so the first operation in path order is open at the start and later
  // changes to the list don't move the selection. An empty list gives undefined.
  const [currentReference, setCurrentReference] = useState(() => sorted[0] && referenceOf(sorted[0]))
  // Undefined when the reference is no longer in the list, for instance after its operation was
  // removed; the empty state is shown then. The inspector is keyed by the reference, so opening
  // another operation mounts a new one with state of its own.
  const current = sorted.find((operation) => referenceOf(operation) === currentReference)
  const [isEditing, setIsEditing] = useState(false)
  // Comes from the review and not from the operation, so operations that no model can be asked
  // about show no handler source. An empty source hides that block too.
  const source = reviewable.get(currentReference ?? '')?.request.handlerSource

  return (
    <div className="kr-scan-workspace" data-editing={isEditing}>
      <RouteTree
        operations={sorted}
        reviewable={reviewable}
        known={props.known}
        current={currentReference}
        onOpen={setCurrentReference}
        onReview={onReview}
      />
      {current ? (
        <ScanOperationInspector
          key={currentReference}
          document={document}
          path={current.path}
          method={current.method}
          onSave={(edited) => onEdit(current, edited)}
          onDirtyChange={props.onDirtyChange}
          onEditingChange={(isOn) => {
            // Kept here for the layout attribute and also reported upwards, because the parent
            // can't read this state.
            setIsEditing(isOn)
            onEditingChange(isOn)
          }}
          notice={
            <>
              <CodeDifferences places={current.differences} />
              {current.gaps.length > 0 && (
                <details className="kr-scan-details" data-tone="warning" open>
                  <summary>{t('scanFlow.needsReview', { count: current.gaps.length })}</summary>
                  <GapList
                    gaps={current.gaps}
                    operation={getOperation(ownMember(document.paths, current.path), current.method)}
                  />
                </details>
              )}
              {source && <HandlerSource source={source} place={current.origin} />}
            </>
          }
        />
      ) : (
        <EmptyState title={t('scanFlow.chooseOperation')} />
      )}
    </div>
  )
}
