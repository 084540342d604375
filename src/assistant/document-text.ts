import { flushEdits } from '../base/held-edits'
import type { Conversation } from '../chat/conversation/conversation'
import { useDocumentStore } from '../documents/use-document-store'

/** A state of a document, and how the conversation counts it. */
export interface DocumentState {
  text: string
  version: number
  fingerprint: string
}

/** The document of a conversation, with all that was typed until now. */
export function documentText({ documentId }: Conversation): string {
  flushEdits()
  const { documents } = useDocumentStore.getState()
  return documents.find(({ id }) => id === documentId)?.value ?? ''
}

/** The same for who has to know it again. Of a long text that takes its time. */
export const documentState = (conversation: Conversation): DocumentState => ({
  text: documentText(conversation),
  ...conversation.revision.specRevision,
})

/** The text as others see it; nothing as long as it is not read. */
export function loadedText({ documentId }: Conversation): string | undefined {
  const document = useDocumentStore.getState().documents.find(({ id }) => id === documentId)
  return document?.loaded === false ? undefined : document?.value
}

/** Whether somebody can still work on what the conversation is about: nothing, where no document was open. */
export function isAtHand({ documentId }: Conversation): boolean {
  const { documents, activeId } = useDocumentStore.getState()
  const document = documents.find(({ id }) => id === documentId)
  return document ? !document.closed : activeId === null
}
