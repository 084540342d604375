import { createStore, type StoreApi } from 'zustand'
import type { LostParts } from '../chat/model/proposal/lost-parts'
import type { EndpointLocation } from '../openapi/move-operation'
import { useViewModeStore } from '../platform/panels/view-mode-store'

/** A document that the assistant proposes. */
export interface ProposedDocument {
  cardId: string
  summary: string
  yaml: string
  /** What the proposal changes, as "METHOD /path". */
  affectedRefs: string[]
  lost: LostParts
}

/** An applied change that is looked at. */
export interface ShownDiff {
  cardId: string
  summary: string
  base: string
  result: string
  lost: LostParts
}

/** A side of a plan, or the report of a run, that is looked at. */
export interface ScenarioPreview {
  kind: 'data' | 'variables' | 'assertions' | 'report'
  /** The plan's card, or the report's. */
  cardId: string
}

/** What the document beside a conversation shows. */
export interface StageState {
  isOpen: boolean
  documentError: string | null
  diffView: ShownDiff | null
  revertHint: string
  proposalPreview: ProposedDocument | null
  /** What the user wants to have changed in the proposal. */
  revisionText: string
  scenarioPreview: ScenarioPreview | null
  /** The operation to scroll to; a new object asks anew. */
  scrolledOp?: EndpointLocation
  /** The operation that the viewer shows by now. */
  shownOp?: EndpointLocation
  /** The operation or proposal that the viewer was last led to. */
  reached?: EndpointLocation | ProposedDocument
}

export interface Stage extends StoreApi<StageState> {
  /** Puts an operation's documentation in front of everything else. */
  openOperation: (place: EndpointLocation) => void
}

/** Nothing in front of the document. To show one thing, put it after this. */
export const bareStage = {
  diffView: null,
  revertHint: '',
  proposalPreview: null,
  revisionText: '',
  scenarioPreview: null,
} satisfies Partial<StageState>

export function createStage(): Stage {
  const store = createStore<StageState>(() => ({
    isOpen: true,
    documentError: null,
    ...bareStage,
  }))
  return {
    ...store,
    openOperation(place) {
      useViewModeStore.getState().setViewMode('visual')
      store.setState({
        ...bareStage,
        isOpen: true,
        scrolledOp: place,
        shownOp: place,
      })
    },
  }
}
