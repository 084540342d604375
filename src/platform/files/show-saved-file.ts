import { i18n, inItsOrder } from '../../locales/i18n'
import { appToaster } from '../../ui-kit/app-toaster'

/** Says which file was written, and where. */
export function showSavedFile(path: string): void {
  const nameAt = Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1
  appToaster.create({
    type: 'info',
    title: i18n.t('fileChooser.saved', { name: path.slice(nameAt) }),
    description: inItsOrder(path.slice(0, nameAt - 1) || path.slice(0, nameAt)),
    closable: true,
    duration: 6000,
    // In a browser tab the folder may be on another machine.
    ...(window.shellApi?.seesFilePaths && {
      action: {
        label: i18n.t('shell.sidebar.reveal'),
        onClick: () => void window.aiToolApi?.invoke('shell.revealFile', { path }),
      },
    }),
  })
}
