import { useBottomPanelStore } from '../../platform/panels/bottom-panel-store'
import { literalWord } from '../../platform/panels/change-folder-command'
import { useCiGuideStore } from './ci-guide-store'

/** Runs the same test as the configurations, against the server that the document names. */
export async function verifyInTerminal(): Promise<void> {
  const program = literalWord(await window.terminalApi!.testProgram(), window.desktopApi!.platform)
  useBottomPanelStore
    .getState()
    .requestTerminalCommand(
      `node ${program} --spec openapi.json --format json,cli,html --output ./specprobe-report`,
    )
  useCiGuideStore.getState().close()
}
