/*
 * Shows a spinner for as long as the document store has no error, and an error with a button that
 * reloads the page once it has one. It takes no props and never leaves by itself: whoever renders
 * it decides when the workspace takes its place.
 */
import { useTranslation } from 'react-i18next'
import { useDocumentStore } from '../../documents/use-document-store'
import { DesktopTitleBar } from '../../platform/title-bar/desktop-title-bar'
import { Button } from '../../ui-kit/button'
import { EmptyState } from '../../ui-kit/empty-state'
import { RotateCw } from '../../ui-kit/icons'
import { Spinner } from '../../ui-kit/spinner'
import './opening-screen.css'

/** Fills the window until the active document is there, or says why it can't be. */
export function OpeningScreen() {
  const { t } = useTranslation()
  // Reduced to a boolean, so a changed error text alone draws nothing anew.
  const hasFailed = useDocumentStore((state) => state.error !== null)
  return (
    <div className="kr-opening-screen">
      <DesktopTitleBar />
      {hasFailed ? (
        <EmptyState
          tone="danger"
          title={t('workspace.workspaceOpenError')}
          action={
            <Button leadingIcon={<RotateCw />} onClick={() => location.reload()}>
              {t('common.reload')}
            </Button>
          }
        />
      ) : (
        <EmptyState icon={<Spinner />} title={t('workspace.openingWorkspace')} />
      )}
    </div>
  )
}
