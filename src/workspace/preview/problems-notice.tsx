/*
 * Warns about the first of the document's problems, counts the rest, and hands that problem's keys
 * to showInText on request.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { showInText, useDocumentProblems } from '../../documents/active-document/document-problems'
import { Notice } from '../../ui-kit/notice'

/** Says what is wrong with the document, until there is something else or nobody wants to know. */
export function ProblemsNotice() {
  const { t } = useTranslation()
  const problems = useDocumentProblems((state) => state.problems)
  // Holds the dismissed array itself, not a flag: once the store brings another array, the
  // comparison below fails and the notice returns.
  const [dismissed, setDismissed] = useState<typeof problems>()
  const [first] = problems
  if (!first || problems === dismissed) return null
  return (
    <Notice
      variant="warning"
      action={{ label: t('preview.showInText'), onClick: () => showInText(first.keys) }}
      dismissible
      dismissLabel={t('common.dismiss')}
      onDismiss={() => setDismissed(problems)}
    >
      {first.message}
      {problems.length > 1 && ` (+${problems.length - 1})`}
    </Notice>
  )
}
