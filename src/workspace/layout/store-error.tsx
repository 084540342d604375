/*
 * Draws up to two notices, one for a failed write, which can't be dismissed, and one for the error
 * in the document store, which can.
 */
import { useTranslation } from 'react-i18next'
import { useDocumentStore } from '../../documents/use-document-store'
import { useWriteFailure } from '../../platform/persistence-error'
import { Notice } from '../../ui-kit/notice'

/** Says what went wrong with the documents, whatever tool is in front. */
export function StoreError() {
  const { t } = useTranslation()
  const writeFailure = useWriteFailure()
  // The error, its code and `lostId` belong together: dismissing sets all three to null, so a
  // later error doesn't inherit the title or the offer to relocate from this one.
  const error = useDocumentStore((state) => state.error)
  const lostId = useDocumentStore((state) => state.lostId)
  // Picks only the title of the notice; its text is `error` either way.
  const isSaving = useDocumentStore((state) => state.errorCode === 'save_failed')
  return (
    <>
      {writeFailure !== undefined && (
        // Whoever could put it away would go on typing what nobody keeps.
        <Notice variant="warning" title={t('shell.footer.notKept')}>
          {`${t('workspace.persistenceFailed')} ${writeFailure}`}
        </Notice>
      )}
      {error !== null && (
        <Notice
          variant="warning"
          action={
            lostId === null
              ? undefined
              : {
                  label: t('workspace.whereIsIt'),
                  // `getState` reaches the action without a subscription, and the notice doesn't
                  // wait for its result.
                  onClick: () => void useDocumentStore.getState().relocate(lostId),
                }
          }
          title={t(isSaving ? 'common.saveFailed' : 'shell.footer.workspaceError')}
          dismissible
          dismissLabel={t('common.dismiss')}
          onDismiss={() => useDocumentStore.setState({ error: null, errorCode: null, lostId: null })}
        >
          {error}
        </Notice>
      )}
    </>
  )
}
