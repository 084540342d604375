import { memo, useEffectEvent, useLayoutEffect, useMemo, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { classNames } from '../../ui-kit/class-names'
import { useThemeStore } from '../../ui-kit/theme/theme-store'
import { maxAnalysedLength } from '../engine/editor-mode'
import '../monaco/environment'
import { followSize } from '../monaco/follow-size'
import '../monaco/languages'
import '../monaco/monaco.css'
import { editor } from '../monaco/monaco'
import { commonOptions, type TextEditorOptions } from '../monaco/options'
import { applyEditorTheme } from '../monaco/theme'
import { type ChangedParts, changedParts, type Excerpt } from './changed-parts'
import './diff.css'
import { translateHiddenRegions } from './hidden-region-texts'

export interface DiffCodeEditorProps {
  original: string
  modified: string
  /** A language of the code editor component. */
  language?: string
  height?: number | string
  /** Keep the object while nothing in it changes. */
  options?: editor.IDiffEditorOptions
  onMount?: (instance: editor.IStandaloneDiffEditor) => void
  className?: string
  ariaLabel?: string
}

const baseOptions: editor.IStandaloneDiffEditorConstructionOptions = {
  ...commonOptions,
  readOnly: true,
  originalEditable: false,
  renderSideBySide: true,
  // In YAML an indentation is a change like any other.
  ignoreTrimWhitespace: false,
  renderOverviewRuler: false,
  renderMarginRevertIcon: false,
  renderGutterMenu: false,
}

/** Two versions of a text, read-only. */
export const DiffCodeEditor = memo(function DiffCodeEditor(props: DiffCodeEditorProps) {
  const { t, i18n } = useTranslation()
  translateHiddenRegions(t)
  const isLong = Math.max(props.original.length, props.modified.length) > maxAnalysedLength
  const View = isLong ? ChangedPartsView : DiffView
  // The component reads its texts only when it starts.
  return <View key={i18n.resolvedLanguage} {...props} />
})

/** The component would lay out and align all lines of both texts before it shows the first. */
function ChangedPartsView(props: DiffCodeEditorProps) {
  const parts = useMemo(() => changedParts(props.original, props.modified), [props.original, props.modified])
  const { original, modified } = parts
  return <DiffView {...props} original={original.text} modified={modified.text} parts={parts} />
}

function DiffView({
  parts,
  original,
  modified,
  language = 'plaintext',
  height = '100%',
  options,
  onMount,
  className,
  ariaLabel,
}: DiffCodeEditorProps & { parts?: ChangedParts }) {
  const { t } = useTranslation()
  const theme = useThemeStore((state) => state.currentTheme)
  const box = useRef<HTMLDivElement>(null)
  const instance = useRef<editor.IStandaloneDiffEditor>(null)

  const allOptions = useMemo(
    () => ({
      ...baseOptions,
      originalAriaLabel: t('codeEditor.earlierVersion'),
      modifiedAriaLabel: t('codeEditor.laterVersion'),
      ...options,
    }),
    [options, t],
  )

  const create = useEffectEvent((parent: HTMLElement) => {
    applyEditorTheme(theme)
    const created = editor.createDiffEditor(parent, allOptions)
    const models = {
      original: editor.createModel(original, language),
      modified: editor.createModel(modified, language),
    }
    const comparison = created.createViewModel(models)
    created.setModel(comparison)
    instance.current = created
    onMount?.(created)
    return { created, comparison, models }
  })
  useLayoutEffect(() => {
    const { created, comparison, models } = create(box.current!)
    const stopFollowing = followSize(box.current!, created)
    return () => {
      stopFollowing()
      instance.current = null
      created.setModel(null)
      created.dispose()
      // Still under way, it would fail without its texts.
      comparison.dispose()
      models.original.dispose()
      models.modified.dispose()
      // The newest editor serves the hovers of all, and a comparison takes that service along: the next suggestion
      // in another editor would fail. An editor of its own has one that stays.
      editor.create(document.createElement('div')).dispose()
    }
  }, [])

  useLayoutEffect(() => applyEditorTheme(theme), [theme])
  useLayoutEffect(() => {
    const diff = instance.current!
    diff.updateOptions(allOptions)
    if (!parts || allOptions.lineNumbers === 'off') return
    const numbersOf = ({ lineNumbers }: Excerpt): TextEditorOptions => ({
      lineNumbers: (line) => `${lineNumbers[line - 1] ?? ''}`,
      lineNumbersMinChars: 6,
    })
    diff.getOriginalEditor().updateOptions(numbersOf(parts.original))
    diff.getModifiedEditor().updateOptions(numbersOf(parts.modified))
  }, [allOptions, parts])
  useLayoutEffect(() => {
    const models = instance.current?.getModel()
    if (!models) return
    for (const [model, text] of [
      [models.original, original],
      [models.modified, modified],
    ] as const) {
      if (model.getValue() !== text) model.setValue(text)
      if (model.getLanguageId() !== language) editor.setModelLanguage(model, language)
    }
  }, [original, modified, language])

  return (
    <section
      ref={box}
      className={classNames('kr-diff-editor monaco-component', className)}
      style={{ height }}
      aria-label={ariaLabel ?? t('codeEditor.diffEditor')}
    />
  )
}
