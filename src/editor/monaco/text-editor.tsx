import { useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { atOnce, inSteps, type Steps } from '../../base/steps'
import { useThemeStore } from '../../ui-kit/theme/theme-store'
import { placeIn } from '../action-history'
import { maxAnalysedLength } from '../engine/editor-mode'
import './environment'
import './languages'
import './monaco.css'
import { stepOverEndQuote } from './end-quote'
import { followSize } from './follow-size'
import { leaveWithTab } from './leave-with-tab'
import { type Lines, readLines, showAnew, showModel } from './long-texts'
import { ModelText } from './model-text'
import { editor, Uri } from './monaco'
import { largeTextOptions, type TextEditorOptions } from './options'
import { keepTokensPrompt } from './prompt-tokens'
import { applyEditorTheme } from './theme'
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

/** The component keeps the undo history of a closed text only if that is called a file. */
function createModel(lines: Lines, language: string, documentId?: string) {
  const uri = documentId === undefined ? undefined : Uri.from({ scheme: 'file', path: `/${documentId}` })
  // Two editors of one document have a history each.
  return editor.createModel(lines, language, uri && !editor.getModel(uri) ? uri : undefined)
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

  const [place] = useState(() => (documentId === undefined ? {} : placeIn(documentId)))
  /** What was done to the document since then follows step by step, so that cursor and folding keep their words. */
  const beginning = useEffectEvent(() => place.text ?? value)
  const show = useEffectEvent((created: editor.IStandaloneCodeEditor, start: string, lines: Lines) => {
    // Only now: a model takes its tab size, and whether a long text gets colours, from the last editor's options.
    const model = createModel(lines, language, documentId)
    const follower = new ModelText(model, start, handOut, documentId)
    text.current = follower
    showModel(created, model, isLarge.current)
    if (place.view) created.restoreViewState(place.view as editor.ICodeEditorViewState)
    // Last, so that cursor and selection stay at the words where the user has left them.
    follower.follow(value)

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
    Object.assign(place, { view: created.saveViewState(), text: known })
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
