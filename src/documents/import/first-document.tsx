import { FilePlus2, Import } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { useShortcutTitle } from '../../platform/shortcuts/use-shortcut-keys'
import { Button } from '../../ui-kit/button'
import { openNewApiDialog } from '../new-api-dialog'
import { openImportDialog } from './open-import-dialog'

/** The ways to a first document, for an area that has nothing to show without one. */
export function FirstDocument() {
  const { t } = useTranslation()
  const importLabel = t('workspace.importWelcomeTitle')
  const importTitle = useShortcutTitle('file.open', importLabel)
  return (
    <>
      <Button variant="primary" leadingIcon={<FilePlus2 />} onClick={openNewApiDialog}>
        {t('shell.sidebar.newSpecification')}
      </Button>
      <Button leadingIcon={<Import />} title={importTitle} onClick={openImportDialog}>
        {importLabel}
      </Button>
    </>
  )
}
