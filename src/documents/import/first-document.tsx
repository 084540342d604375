import { useTranslation } from 'react-i18next'
import { useShortcutTitle } from '../../platform/shortcuts/use-shortcut-keys'
import { Button } from '../../ui-kit/button'
import { ClipboardPaste, FilePlus2, FolderOpen } from '../../ui-kit/icons'
import { openNewApiDialog } from '../new-api-dialog'
import { openFile } from './open-file'
import { openImportDialog } from './open-import-dialog'

/** The ways to a first document, for an area that has nothing to show without one. */
export function FirstDocument() {
  const { t } = useTranslation()
  const openLabel = t('shortcuts.actions.file.open')
  const openTitle = useShortcutTitle('file.open', openLabel)
  return (
    <>
      <Button variant="primary" leadingIcon={<FilePlus2 />} onClick={openNewApiDialog}>
        {t('shell.sidebar.newSpecification')}
      </Button>
      <Button leadingIcon={<FolderOpen />} title={openTitle} onClick={openFile}>
        {openLabel}
      </Button>
      <Button leadingIcon={<ClipboardPaste />} onClick={openImportDialog}>
        {t('import.linkOrText')}
      </Button>
    </>
  )
}
