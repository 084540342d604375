/*
 * Fills a workspace without documents with a translated title and text, and offers `FirstDocument`
 * as the action that leads on from there.
 */
import { useTranslation } from 'react-i18next'
import { FirstDocument } from '../../documents/import/first-document'
import { EmptyState } from '../../ui-kit/empty-state'
import { Route } from '../../ui-kit/icons'

/** What an empty workspace begins with. */
export function NoDocument() {
  const { t } = useTranslation()
  return (
    <EmptyState
      icon={<Route />}
      title={t('workspace.noDocument.title')}
      description={t('workspace.noDocument.text')}
      action={<FirstDocument />}
    />
  )
}
