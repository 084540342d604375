import { i18n } from '../../locales/i18n'
import { showErrorToast } from '../../ui-kit/app-toaster'

/** Has the shell run a command, or says which program is in the way. */
export async function runCommand(command: string): Promise<void> {
  const { busyWith: program } = await window.terminalApi!.run(command)
  if (!program) return
  const { t } = i18n
  showErrorToast(t('panels.terminalBusy'), t('panels.terminalBusyTip', { program, command }), 'terminal-busy')
}
