import { useDocumentStore } from '../../documents/use-document-store'
import { activeDocument } from '../../documents/workspace-document'
import { useBottomPanelStore } from '../../platform/panels/bottom-panel-store'
import { literalWord } from '../../platform/panels/change-folder-command'
import { useCiGuideStore } from './ci-guide-store'

/** Runs the same test as the configurations, with the open document's file against the server that it names. */
export async function verifyInTerminal(): Promise<void> {
  const word = (text: string) => literalWord(text, window.desktopApi!.platform)
  const program = word(await window.terminalApi!.testProgram())
  // One that has no file yet: the program says where it looks for it.
  const path = activeDocument(useDocumentStore.getState())?.path ?? 'openapi.json'
  useBottomPanelStore
    .getState()
    .requestTerminalCommand(
      `node ${program} --spec ${word(path)} --format json,cli,html --output ./specprobe-report`,
    )
  useCiGuideStore.getState().close()
}
