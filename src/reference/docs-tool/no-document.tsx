/*
 * Fills the place of the missing document with a translated title and description, and leaves
 * getting one to `FirstDocument` as the action.
 */
import { useTranslation } from 'react-i18next'
import { FirstDocument } from '../../documents/import/first-document'
import { EmptyState } from '../../ui-kit/empty-state'
import { FileText } from '../../ui-kit/icons'

/** Offers the first document. */
export function NoDocument() {
  const { t } = useTranslation()
  return (
    <EmptyState
      icon={<FileText />}
      title={t('docs.emptyPublishTitle')}
      description={t('docs.emptyPublishDescription')}
      action={<FirstDocument />}
    />
  )
}
