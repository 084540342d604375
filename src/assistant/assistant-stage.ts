import type { EndpointLocation } from '../openapi/move-operation'

/** A document that the assistant proposes. */
export interface ProposedDocument {
  cardId: string
  summary: string
  yaml: string
  /** What the proposal changes, as "METHOD /path". */
  affectedRefs: string[]
}

/** An applied change that is looked at. */
export interface ShownDiff {
  cardId: string
  summary: string
  base: string
  result: string
}

/** Where the assistant shows its work: the document beside the conversation. */
export interface AssistantStage {
  /** Puts an operation's documentation in front of everything else. */
  openOperation(place: EndpointLocation): void
  setDocumentError(error: string | null): void
  setDiffView(diff: ShownDiff | null): void
  setRevertHint(hint: string): void
  setProposalPreview(proposal: ProposedDocument | null): void
}
