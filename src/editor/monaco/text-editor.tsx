import { useEffectEvent, useLayoutEffect, useRef } from 'react'
import { useThemeStore } from '../../ui-kit/theme/theme-store'
import { maxAnalysedLength } from '../engine/editor-mode'
import './environment'
import './languages'
import './monaco.css'
import { followSize } from './follow-size'
import { ModelText } from './model-text'
import { editor } from './monaco'
import { largeTextOptions, type TextEditorOptions } from './options'
import { applyEditorTheme } from './theme'

export interface TextEditorProps {
  value: string
  /** Called for the user's edits only. */
  onChange?: (text: string) => void
  language: string
  /** Keep the object while nothing in it changes. */
  options: TextEditorOptions
  /** Undo reaches back over the owner's changes. Only for a `value` that stays one document. */
  undoableUpdates?: boolean
  onMount: (instance: editor.IStandaloneCodeEditor) => () => void
}

/** The code editor component as a React component: text in, edits out, as large as its box. */
export function TextEditor({
  value,
  onChange,
  language,
  options,
  undoableUpdates = false,
  onMount,
}: TextEditorProps) {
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
    const model = editor.createModel(value, language)
    isLarge.current = model.getValueLength() > maxAnalysedLength
    text.current = new ModelText(model, value, handOut)
    const overflow = document.createElement('div')
    overflow.className = 'monaco-editor kr-editor-overflow'
    // A dialog closes on a click outside of it.
    const layer = parent.closest('[role=dialog], [role=alertdialog]') ?? document.body
    layer.append(overflow)
    instance.current = editor.create(parent, {
      overflowWidgetsDomNode: overflow,
      fixedOverflowWidgets: true,
      ...options,
      ...(isLarge.current && largeTextOptions),
      model,
      dimension: { width: parent.clientWidth, height: parent.clientHeight },
    })
    return { model, overflow, created: instance.current, follower: text.current }
  })

  useLayoutEffect(() => {
    const parent = box.current!
    const { model, overflow, created, follower } = create(parent)
    created.onDidChangeModelContent(() => {
      const large = model.getValueLength() > maxAnalysedLength
      if (large === isLarge.current) return
      isLarge.current = large
      applyOptions()
    })
    created.onDidBlurEditorText(follower.flush)
    // A shortcut such as "save" must find the whole text.
    created.onKeyDown(({ ctrlKey, metaKey }) => (ctrlKey || metaKey) && follower.flush())
    const unmount = mounted(created)
    const stopFollowing = followSize(parent, created)
    return () => {
      stopFollowing()
      follower.dispose()
      unmount()
      instance.current = null
      // Without a model its features stop at once; a request that ends after the editor would fail.
      created.setModel(null)
      created.dispose()
      overflow.remove()
      model.dispose()
    }
  }, [])

  useLayoutEffect(() => applyEditorTheme(theme), [theme])
  useLayoutEffect(() => applyOptions(), [options])
  useLayoutEffect(() => {
    const model = instance.current?.getModel()
    if (model && model.getLanguageId() !== language) editor.setModelLanguage(model, language)
  }, [language])
  useLayoutEffect(() => text.current?.follow(value, undoableUpdates), [value, undoableUpdates])

  return <div ref={box} className="kr-text-editor" />
}
