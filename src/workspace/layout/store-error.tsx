import { useTranslation } from 'react-i18next'
import { useDocumentStore } from '../../documents/use-document-store'
import { Notice } from '../../ui-kit/notice'

/** Says what went wrong with the documents, whatever tool is in front. */
export function StoreError() {
  const { t } = useTranslation()
  const error = useDocumentStore((state) => state.error)
  const isSaving = useDocumentStore((state) => state.errorCode === 'save_failed')
  if (error === null) return null
  return (
    <Notice
      variant="warning"
      title={t(isSaving ? 'common.saveFailed' : 'shell.footer.workspaceError')}
      dismissible
      dismissLabel={t('common.dismiss')}
      onDismiss={() => useDocumentStore.setState({ error: null, errorCode: null })}
    >
      {error}
    </Notice>
  )
}
