import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { LazyCodeEditor } from '../../editor'
import { EditorPlaceholder } from '../../ui-kit/placeholders'
import { useBodyJob } from './use-body-job'

/** The text of a body; JSON in lines that a person can read. */
export function BodyText({ text, isJson }: { text: string; isJson: boolean }) {
  const { t } = useTranslation()
  const job = useMemo(() => ({ kind: 'indent' as const, text }), [text])
  const indented = useBodyJob(job)
  if (indented === undefined) return <EditorPlaceholder />
  return (
    <LazyCodeEditor
      readOnly
      mode={isJson ? 'json' : 'text'}
      value={indented ?? text}
      ariaLabel={t('debug.tabRaw')}
    />
  )
}
