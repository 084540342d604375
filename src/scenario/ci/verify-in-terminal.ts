import { useDocumentStore } from '../../documents/use-document-store'
import { activeDocument } from '../../documents/workspace-document'
import { i18n } from '../../locales/i18n'
import { defaultLocale } from '../../locales/supported-locales'
import { useBottomPanelStore } from '../../platform/panels/bottom-panel-store'
import { literalWord } from '../../platform/panels/change-folder-command'
import { useCiGuideStore } from '../../platform/panels/ci-guide-store'
import { isReportLanguage } from '../model/report/report-languages'

/** Runs the same test as the configurations, with the open document's file against the server that it names. */
export async function verifyInTerminal(): Promise<void> {
  const word = (text: string) => literalWord(text, window.desktopApi!.platform)
  const program = word(await window.terminalApi!.testProgram())
  // One that has no file yet: the program says where it looks for it.
  const path = activeDocument(useDocumentStore.getState())?.path ?? 'openapi.json'
  const { language } = i18n
  const spoken = isReportLanguage(language) && language !== defaultLocale ? ` --language ${language}` : ''
  // The terminal says by itself what is in the way.
  void useBottomPanelStore
    .getState()
    .requestTerminalCommand(
      `node ${program} --spec ${word(path)} --format json,cli,html --output ./specprobe-report${spoken}`,
    )
  useCiGuideStore.getState().close()
}
