import { importAndTell } from './import-and-tell'
import { openImportDialog } from './open-import-dialog'

/** What an API may be written in. Which of them a file is, its content tells. */
export const importableFiles = '.json,.yaml,.yml,.txt,.sh'

/** Kept as long as the chooser may still answer. */
let chooser: HTMLInputElement

/** Lets the user choose files, and opens or imports them. */
export function openFile(): void {
  // Who sits at another machine says first on which of the two they lie.
  if (window.shellApi?.seesFilePaths === false) {
    openImportDialog()
    return
  }
  chooser = document.createElement('input')
  chooser.type = 'file'
  chooser.multiple = true
  chooser.accept = importableFiles
  chooser.onchange = () => void importAndTell([...chooser.files!])
  chooser.click()
}
