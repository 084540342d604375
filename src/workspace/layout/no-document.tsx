import { FilePlus2, Import, Route } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { openImportDialog } from '../../documents/import/open-import-dialog'
import { openNewApiDialog } from '../../documents/new-api-dialog'
import { Button } from '../../ui-kit/button'
import { EmptyState } from '../../ui-kit/empty-state'

/** What an empty workspace begins with. */
export function NoDocument() {
  const { t } = useTranslation()
  return (
    <EmptyState
      icon={<Route />}
      title={t('workspace.noDocument.title')}
      description={t('workspace.noDocument.text')}
      action={
        <>
          <Button variant="primary" leadingIcon={<FilePlus2 />} onClick={openNewApiDialog}>
            {t('shell.sidebar.newSpecification')}
          </Button>
          <Button leadingIcon={<Import />} onClick={openImportDialog}>
            {t('workspace.importWelcomeTitle')}
          </Button>
        </>
      }
    />
  )
}
