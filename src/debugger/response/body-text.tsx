import { useCallback } from 'react'
import { useTranslation } from 'react-i18next'
import { type CodeEditorProps, LazyCodeEditor } from '../../editor'
import { EditorPlaceholder } from '../../ui-kit/placeholders'
import type { ReadingPlace } from './reading-place'
import { useIndented } from './use-indented'

/** The text of a body; JSON in lines that a person can read. */
export function BodyText({ text, isJson, place }: { text: string; isJson: boolean; place: ReadingPlace }) {
  const { t } = useTranslation()
  const indented = useIndented(text)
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
      value={indented}
      ariaLabel={t('debug.tabRaw')}
      onMount={onMount}
    />
  )
}
