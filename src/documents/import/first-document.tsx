import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { openNewApiDialog } from '../new-api-dialog'
import { workspaceHost } from '../workspace-host'
import { openFiles } from './open-files'
import { openImportDialog } from './open-import-dialog'

/** The ways to a first document, for an area that has nothing to show without one. */
export function FirstDocument() {
  const { t } = useTranslation()
  return (
    <>
      <Button onClick={openNewApiDialog}>{t('shell.sidebar.newSpecification')}</Button>
      <Button onClick={() => (workspaceHost() ? void openFiles() : openImportDialog())}>
        {t('shell.sidebar.importFile')}
      </Button>
    </>
  )
}
