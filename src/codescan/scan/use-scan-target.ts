import { useDocumentStore } from '../../documents/use-document-store'
import { activeDocument, isBlank, type WorkspaceDocument } from '../../documents/workspace-document'
import type { ScanSidecar } from '../model/records'

/** The document that the last scan of a folder went into, if the user has it before them. */
export function useScanTarget(previous: ScanSidecar | null): WorkspaceDocument | undefined {
  const active = useDocumentStore(activeDocument)
  const isTarget = active && !active.closed && active.id === previous?.documentId && !isBlank(active.value)
  return isTarget ? active : undefined
}
