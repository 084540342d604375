import { useCallback, useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { type CodeEditorProps, LazyCodeEditor } from '../../editor'
import { EditorPlaceholder } from '../../ui-kit/placeholders'
import type { ReadingPlace } from './reading-place'
import { useBodyJob } from './use-body-job'

/** The text of a body; JSON in lines that a person can read. */
export function BodyText({ text, isJson, place }: { text: string; isJson: boolean; place: ReadingPlace }) {
  const { t } = useTranslation()
  const job = useMemo(() => ({ kind: 'indent' as const, text }), [text])
  const indented = useBodyJob(job)
  const onMount = useCallback<NonNullable<CodeEditorProps['onMount']>>(
    (instance) => {
      instance.setScrollTop(place.textTop ?? 0)
      instance.onDidScrollChange(({ scrollTop }) => {
        // On its way out, or out of sight, it has no place.
        if (instance.getModel() && instance.getLayoutInfo().height > 0) place.textTop = scrollTop
      })
    },
    [place],
  )
  if (indented === undefined) return <EditorPlaceholder />
  return (
    <LazyCodeEditor
      readOnly
      mode={isJson ? 'json' : 'text'}
      value={indented ?? text}
      ariaLabel={t('debug.tabRaw')}
      onMount={onMount}
    />
  )
}
