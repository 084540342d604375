import { useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { atOnce, inSteps, type Steps } from '../../base/steps'
import { useThemeStore } from '../../ui-kit/theme/theme-store'
import { DocumentHistory, historyOf } from '../document-history'
import { maxAnalysedLength } from '../engine/editor-mode'
import './environment'
import './languages'
import './monaco.css'
import { cutAtOnce } from './cut-at-once'
import { stepOverEndQuote } from './end-quote'
import { followSize } from './follow-size'
import { leaveWithTab } from './leave-with-tab'
import { type Lines, readLines, showAnew, showModel } from './long-texts'
import { ModelText } from './model-text'
import { editor, type ISelection } from './monaco'
import { largeTextOptions, type TextEditorOptions } from './options'
import { keepTokensPrompt } from './prompt-tokens'
import { keepPlace } from './same-place'
import { replaceSurrounded } from './surrounding-pairs'
import { applyEditorTheme } from './theme'
import { takeLettersTogether } from './typed-at-once'
import { addWidgetLayer } from './widget-layer'

export interface TextEditorProps {
  value: string
  /** Called for the user's edits only. */
  onChange?: (text: string) => void
  language: string
  /** Keep the object while nothing in it changes. */
  options: TextEditorOptions
  /**
   * Names the document that `value` is. Its undo history then spans the owner's changes, and it outlives the
   * editor, as does the place where the user was. Give another document another `key`.
   */
  documentId?: string
  onMount: (instance: editor.IStandaloneCodeEditor) => () => void
}

/** Without the focus the component stays where it is. */
function comeToView(instance: editor.IStandaloneCodeEditor, selections: ISelection[]) {
  if (instance.hasTextFocus()) return
  instance.setSelections(selections)
  instance.revealPositionInCenterIfOutsideViewport(instance.getPosition()!)
}

/** The code editor component as a React component: text in, edits out, as large as its box. */
export function TextEditor({ value, onChange, language, options, documentId, onMount }: TextEditorProps) {
  const { t } = useTranslation()
  const theme = useThemeStore((state) => state.currentTheme)
  const box = useRef<HTMLDivElement>(null)
  const instance = useRef<editor.IStandaloneCodeEditor>(null)
  const text = useRef<ModelText>(null)
  const isLarge = useRef(false)

  const handOut = useEffectEvent((edited: string) => onChange?.(edited))
  const applyOptions = useEffectEvent(() =>
    instance.current?.updateOptions(isLarge.current ? { ...options, ...largeTextOptions } : options),
  )
  const mounted = useEffectEvent(onMount)
  const create = useEffectEvent((parent: HTMLElement) => {
    applyEditorTheme(theme)
    isLarge.current = value.length > maxAnalysedLength
    const widgets = addWidgetLayer(parent)
    instance.current = editor.create(parent, {
      overflowWidgetsDomNode: widgets.layer,
      fixedOverflowWidgets: true,
      ...options,
      ...(isLarge.current && largeTextOptions),
      model: null,
      dimension: { width: parent.clientWidth, height: parent.clientHeight },
    })
    leaveWithTab(instance.current, widgets.hasOpenWidget)
    return { created: instance.current, widgets }
  })

  const [{ left }] = useState(() =>
    documentId === undefined ? new DocumentHistory() : historyOf(documentId),
  )
  /** What was done to the document since then follows, so that cursor and folding keep their words. */
  const beginning = useEffectEvent(() => left.text ?? value)
  const show = useEffectEvent((created: editor.IStandaloneCodeEditor, start: string, lines: Lines) => {
    const parent = box.current!
    // Only now: a model takes its tab size, and whether a long text gets colours, from the last editor's options.
    const model = editor.createModel(lines, language)
    showModel(created, model, isLarge.current)
    if (left.view) created.restoreViewState(left.view as editor.ICodeEditorViewState)
    // Only then, so that cursor and selection stay at the words where the user has left them.
    const follower = new ModelText(model, start, value, {
      documentId,
      handOut,
      show: (selections) => comeToView(created, selections),
      keepPlace: (edits, change) => keepPlace(created, edits, change),
      // A dialog takes the page behind it out of reach.
      isInSight: () => parent.checkVisibility() && !parent.closest('[inert], [aria-hidden="true"]'),
    })
    text.current = follower

    created.onDidChangeModelContent(() => {
      const large = model.getValueLength() > maxAnalysedLength
      if (large === isLarge.current) return
      isLarge.current = large
      applyOptions()
      // Not before the editor has told everybody of the change.
      if (!large) queueMicrotask(() => showAnew(created))
    })
    keepTokensPrompt(model)
    stepOverEndQuote(created)
    replaceSurrounded(created)
    takeLettersTogether(created)
    cutAtOnce(created)
    created.onDidBlurEditorText(follower.flush)
    // A shortcut such as "save" must find the whole text.
    created.onKeyDown(({ ctrlKey, metaKey }) => (ctrlKey || metaKey) && follower.flush())
    const unmount = mounted(created)
    return () => {
      follower.dispose()
      unmount()
      leave(created, follower)
      text.current = null
      // Without a model its features stop at once; a request that ends after the editor would fail.
      created.setModel(null)
      model.dispose()
    }
  })
  const leave = useEffectEvent((created: editor.IStandaloneCodeEditor, { known }: ModelText) => {
    Object.assign(left, { view: created.saveViewState(), text: known })
  })

  useLayoutEffect(() => {
    const parent = box.current!
    const { created, widgets } = create(parent)
    let hide: (() => void) | undefined
    function* open(): Steps<void> {
      yield
      const start = beginning()
      hide = show(created, start, yield* readLines(start))
      parent.onmousedown = null
    }
    const opening = open()
    // Who wants to type already finds the whole text.
    parent.onmousedown = (event) => {
      event.preventDefault()
      atOnce(opening)
      created.focus()
    }
    if (isLarge.current) void inSteps(opening)
    else atOnce(opening)
    const stopFollowing = followSize(parent, created)
    return () => {
      stopFollowing()
      opening.return()
      hide?.()
      instance.current = null
      created.dispose()
      widgets.remove()
    }
  }, [])

  useLayoutEffect(() => applyEditorTheme(theme), [theme])
  useLayoutEffect(() => applyOptions(), [options])
  useLayoutEffect(() => {
    const model = instance.current?.getModel()
    if (model && model.getLanguageId() !== language) editor.setModelLanguage(model, language)
  }, [language])
  useLayoutEffect(() => text.current?.follow(value), [value])

  // Menus open right inside the box; the second class gives them the component's colours.
  return (
    <div
      ref={box}
      className="kr-text-editor monaco-component"
      data-keyboard-hint={options.readOnly ? undefined : t('codeEditor.leaveHint')}
    />
  )
}
