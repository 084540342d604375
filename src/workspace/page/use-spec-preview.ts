import { useEffect, useRef } from 'react'
import { useStore } from 'zustand'
import type { Stage, StageState } from '../../assistant/stage'
import type { WorkspaceTab } from '../../debugger/tabs/open-tabs'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { useSelection } from '../../documents/active-document/use-selection'
import type { EndpointLocation } from '../../openapi/move-operation'
import { isSameOperation, parseOperationRef } from '../../openapi/operation-ref'
import { useViewModeStore } from '../../platform/panels/view-mode-store'
import type { SpecleafHandle } from '../../reference'

const pause = 80
const attempts = 15

/** Who asks the viewer for an operation: a proposal comes before the document's own place. */
const asking = ({ proposalPreview, scrolledOp }: StageState) => proposalPreview ?? scrolledOp

const placeOf = (asked: ReturnType<typeof asking>) =>
  asked && 'yaml' in asked ? parseOperationRef(asked.affectedRefs[0] ?? '') : asked

/**
 * Leads the viewer to what a conversation wants to show of its document.
 *
 * @param isCovered another tool is in front
 * @param tab the tab in front: the preview follows it to its operation
 */
export function useSpecPreview(stage: Stage, isCovered: boolean, tab?: WorkspaceTab) {
  const { viewMode, setViewMode } = useViewModeStore()
  const state = useStore(stage)
  const asked = asking(state)

  const { path, method } = (tab?.mode === 'spec' && tab.node?.metadata) || {}
  useEffect(() => {
    if (path && method) stage.setState({ scrolledOp: { path, method } })
  }, [path, method])

  // Another tool may have shown another one meanwhile.
  useSelection(!isCovered, (place) => {
    if (!isSameOperation(stage.getState().shownOp, place)) stage.setState({ scrolledOp: place })
    return undefined
  })

  const previewRef = useRef<SpecleafHandle>(null)
  const isVisual = viewMode === 'visual' && !isCovered
  // Beside the text nothing waits for it: the whole page would else be drawn anew with each key.
  const document = useActiveSpec((spec) => isVisual && spec.whole)
  const missed = useRef<object>(null)
  /** What the viewer shows until then is not what the user asked for. */
  const isOnTheWay = () => {
    const asked = asking(stage.getState())
    return asked !== undefined && asked !== stage.getState().reached && asked !== missed.current
  }
  // The viewer's code or the newest state of the document may still be on their way.
  useEffect(() => {
    const place = placeOf(asked)
    if (!asked || !isVisual || stage.getState().reached === asked) return
    let timer: ReturnType<typeof setTimeout> | undefined
    const attempt = (left: number) => {
      if (place && showOperation(previewRef.current, place)) stage.setState({ reached: asked })
      else if (place && previewRef.current?.isLoading()) timer = setTimeout(attempt, pause, attempts)
      else if (place && left > 0) timer = setTimeout(attempt, pause, left - 1)
      else missed.current = asked
    }
    attempt(attempts)
    return () => clearTimeout(timer)
  }, [asked, isVisual, document])

  return {
    ...state,
    stage,
    viewMode,
    setViewMode,
    previewRef,
    /** The same operation stays the same object until somebody opens it again. */
    reportShownOp(place: EndpointLocation) {
      if (isOnTheWay()) return
      if (!isSameOperation(stage.getState().shownOp, place)) stage.setState({ shownOp: place })
    },
    isAtTop: () => !isOnTheWay() && (previewRef.current?.isAtTop() ?? false),
  }
}

export type SpecPreview = ReturnType<typeof useSpecPreview>

function showOperation(viewer: SpecleafHandle | null, place: EndpointLocation): boolean {
  const operation = viewer?.getOperations().find((shown) => isSameOperation(shown, place))
  return operation !== undefined && viewer!.selectOperation(operation.id)
}
