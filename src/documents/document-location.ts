import { errorText } from '../base/error-text'
import { granted } from '../bridge/answers'
import { isDesktop } from '../platform/is-desktop'
import { useBottomPanelStore } from '../platform/panels/bottom-panel-store'
import { changeFolderCommand } from '../platform/panels/change-folder-command'
import { useDocumentStore } from './use-document-store'

/** Without words of its own, a failure means that the document has no place: no desktop, or no file yet. */
export type LocationAnswer = { ok: true; dir?: string } | { ok: false; error?: string }

export const documentPath = (id: string): string | undefined =>
  useDocumentStore.getState().documents.find((document) => document.id === id)?.path ?? undefined

export const hasLocation = (id: string): boolean => isDesktop() && Boolean(documentPath(id))

async function locate(
  id: string,
  work: (api: NonNullable<typeof window.workspaceApi>) => Promise<{ dir?: string }>,
): Promise<LocationAnswer> {
  if (!hasLocation(id)) return { ok: false }
  try {
    const { dir } = await work(window.workspaceApi!)
    return { ok: true, ...(dir && { dir }) }
  } catch (error) {
    return { ok: false, error: errorText(error) }
  }
}

/** Shows the file in the system's file manager. */
export const revealDocument = (id: string): Promise<LocationAnswer> =>
  locate(id, async (api) => {
    granted(await api.revealDocument(id), 'Could not open the document folder.')
    return {}
  })

/** Has the terminal go to the folder of the file. */
export const openInTerminal = (id: string): Promise<LocationAnswer> =>
  locate(id, async (api) => {
    const { dir } = granted(await api.locateDocument(id), 'Could not locate the document folder.')
    const command = changeFolderCommand(dir, window.desktopApi?.platform ?? '')
    if (!command) throw new Error('No terminal can be told the name of this folder.')
    const problem = await useBottomPanelStore.getState().requestTerminalCommand(command)
    if (problem) throw new Error(problem)
    return { dir }
  })
