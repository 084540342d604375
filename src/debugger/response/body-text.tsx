import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { LazyCodeEditor } from '../../editor'
import { EditorPlaceholder } from '../../ui-kit/placeholders'
import { useBodyJob } from './use-body-job'

/** Longer ones are shown as they came. */
const longestIndented = 2 * 1024 * 1024

/** The text of a body; JSON in lines that a person can read. */
export function BodyText({ text, isJson }: { text: string; isJson: boolean }) {
  const { t } = useTranslation()
  const isIndented = text.length <= longestIndented
  const job = useMemo(() => ({ kind: 'indent' as const, text: isIndented ? text : '' }), [text, isIndented])
  const indented = useBodyJob(job)
  if (indented === undefined) return <EditorPlaceholder />
  return (
    <LazyCodeEditor
      readOnly
      mode={isJson ? 'json' : 'text'}
      value={(isIndented && indented) || text}
      ariaLabel={t('debug.tabRaw')}
    />
  )
}
