import { importAndTell } from './import-and-tell'
import { openImportDialog } from './open-import-dialog'

/** What an API may be written in. Which of them a file is, its content tells. */
export const importableFiles = '.json,.yaml,.yml,.txt,.sh'

/** Lets the user choose files, and opens or imports them. */
export function openFile(): void {
  // Who sits at another machine says first on which of the two they lie.
  if (window.shellApi?.seesFilePaths === false) {
    openImportDialog()
    return
  }
  const chooser = document.createElement('input')
  chooser.type = 'file'
  chooser.multiple = true
  chooser.accept = importableFiles
  chooser.hidden = true
  chooser.oncancel = () => chooser.remove()
  chooser.onchange = () => {
    chooser.remove()
    void importAndTell([...chooser.files!])
  }
  // The window learns where chosen files lie, to edit them in place, only from an input that is in the page.
  document.body.append(chooser)
  chooser.click()
}
