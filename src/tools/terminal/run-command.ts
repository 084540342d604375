import { i18n } from '../../locales/i18n'
import { showErrorToast } from '../../ui-kit/app-toaster'

/** Has the shell run a command. Says, and answers, which program is in the way. */
export async function runCommand(command: string): Promise<string | undefined> {
  const { busyWith: program } = await window.terminalApi!.run(command)
  if (!program) return undefined
  const { t } = i18n
  const problem = t('panels.terminalBusyTip', { program, command })
  showErrorToast(t('panels.terminalBusy'), problem, 'terminal-busy')
  return `${t('panels.terminalBusy')}: ${problem}`
}
