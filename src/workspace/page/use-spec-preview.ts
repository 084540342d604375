import { useEffect, useMemo, useRef, useState } from 'react'
import type { ProposedDocument, ShownDiff } from '../../assistant/assistant-stage'
import type { WorkspaceTab } from '../../debugger/tabs/open-tabs'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import type { EndpointLocation } from '../../openapi/move-operation'
import { isSameOperation, parseOperationRef } from '../../openapi/operation-ref'
import type { SpecleafHandle } from '../../reference'
import { useViewModeStore } from './view-mode-store'

const pause = 80
const attempts = 15

/**
 * The state of the preview beside the conversation. The assistant shows its work through it.
 *
 * @param isCovered another tool is in front
 * @param tab the tab in front: the preview follows it to its operation
 */
export function useSpecPreview(isCovered: boolean, tab?: WorkspaceTab) {
  const { viewMode, setViewMode } = useViewModeStore()
  const [contextOpen, setContextOpen] = useState(true)
  const [documentError, setDocumentError] = useState<string | null>(null)
  const [diffView, setDiffView] = useState<ShownDiff | null>(null)
  const [revertHint, setRevertHint] = useState('')
  const [proposalPreview, setProposalPreview] = useState<ProposedDocument | null>(null)
  const [revisionText, setRevisionText] = useState('')
  /** The operation to scroll to; a new object asks anew. */
  const [scrolledOp, setScrolledOp] = useState<EndpointLocation>()
  /** The operation that the viewer shows by now. */
  const [shownOp, setShownOp] = useState<EndpointLocation>()

  const { path, method } = (tab?.mode === 'spec' && tab.node?.metadata) || {}
  useEffect(() => {
    if (path && method) setScrolledOp({ path, method })
  }, [path, method])

  const previewRef = useRef<SpecleafHandle>(null)
  const document = useActiveSpec((spec) => spec.document)
  const affected = useMemo(
    () => proposalPreview && parseOperationRef(proposalPreview.affectedRefs[0] ?? ''),
    [proposalPreview],
  )
  const target = proposalPreview ? affected : scrolledOp
  const isVisual = viewMode === 'visual' && !isCovered
  const reached = useRef<EndpointLocation>(null)
  /** What the viewer shows until then is not what the user asked for. */
  const isOnTheWay = useRef(false)
  // The viewer's code or the newest state of the document may still be on their way.
  useEffect(() => {
    if (!target || !isVisual || reached.current === target) return
    let timer: ReturnType<typeof setTimeout> | undefined
    const attempt = (left: number) => {
      const isShown = showOperation(previewRef.current, target)
      if (isShown) reached.current = target
      isOnTheWay.current = !isShown && left > 0
      if (isOnTheWay.current) timer = setTimeout(attempt, pause, left - 1)
    }
    attempt(attempts)
    return () => clearTimeout(timer)
  }, [target, isVisual, document])

  return {
    /** Puts an operation's documentation in front of everything else in the preview. */
    openOperation(place: EndpointLocation) {
      setViewMode('visual')
      setContextOpen(true)
      setDiffView(null)
      setProposalPreview(null)
      setScrolledOp(place)
      setShownOp(place)
      isOnTheWay.current = true
    },
    viewMode,
    setViewMode,
    contextOpen,
    setContextOpen,
    documentError,
    setDocumentError,
    diffView,
    setDiffView,
    revertHint,
    setRevertHint,
    proposalPreview,
    setProposalPreview,
    revisionText,
    setRevisionText,
    shownOp,
    /** The same operation stays the same object until somebody opens it again. */
    reportShownOp(place: EndpointLocation) {
      if (!isOnTheWay.current) setShownOp((known) => (isSameOperation(known, place) ? known : place))
    },
    isAtTop: () => !isOnTheWay.current && (previewRef.current?.isAtTop() ?? false),
    previewRef,
  }
}

export type SpecPreview = ReturnType<typeof useSpecPreview>

function showOperation(viewer: SpecleafHandle | null, place: EndpointLocation): boolean {
  const operation = viewer?.getOperations().find((shown) => isSameOperation(shown, place))
  return operation !== undefined && viewer!.selectOperation(operation.id)
}
