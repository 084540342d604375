import { errorText } from '../base/error-text'
import { flushEdits } from '../base/held-edits'
import { granted } from '../bridge/answers'
import { useDocumentStore } from './use-document-store'
import { workspaceHost } from './workspace-host'
import { download } from './write-document'

/** Gives the user a copy of a document as it stands in the workspace, saved or not. */
export async function downloadDocument(id: string): Promise<void> {
  flushEdits()
  const document = useDocumentStore.getState().documents.find((known) => known.id === id)
  if (!document) return
  try {
    const host = workspaceHost()
    const unseen =
      document.loaded === false && host ? granted(await host.loadDocument(id)).document : document
    await download({ ...unseen, name: document.name })
  } catch (error) {
    useDocumentStore.setState({ error: errorText(error) })
  }
}
