import { useTranslation } from 'react-i18next'
import { FirstDocument } from '../documents/import/first-document'
import { EmptyState } from '../ui-kit/empty-state'
import { FileText } from '../ui-kit/icons'

/** In place of what a tool does with a document. */
export function NoDocument() {
  const { t } = useTranslation()
  return (
    <EmptyState
      size="compact"
      icon={<FileText />}
      title={t('docs.emptyPublishTitle')}
      action={<FirstDocument />}
    />
  )
}
