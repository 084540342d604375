import { useDocumentStore, useFrozenDocuments } from '../../documents/use-document-store'
import { activeDocument, isBlank } from '../../documents/workspace-document'

/** Of the active document; empty where there is none. */
export const activeText = (): string => activeDocument(useDocumentStore.getState())?.value ?? ''

/** There is nothing to hand out. */
export const useIsBlank = (): boolean =>
  useFrozenDocuments((state) => isBlank(activeDocument(state)?.value ?? ''))
