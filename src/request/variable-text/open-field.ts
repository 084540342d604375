import { Annotation, Compartment, EditorState, type Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { typeTogether } from '../../ui-kit/typed-at-once'
import { type FieldOptions, fieldBehaviour, fieldOptions } from './field-extensions'
import { shownText } from './field-text'

export interface FieldOwner {
  onChange: (text: string) => void
  /** False when nobody wants it. */
  onSubmit: (text: string, isHeld: boolean) => boolean
  onFocusChange: (isFocused: boolean) => void
  extensions: Extension
}

export interface Field {
  view: EditorView
  setOptions: (options: FieldOptions) => void
  /** Shows the owner's text, unless it is an earlier one of the user's that arrives late. */
  setText: (text: string) => void
}

/** More than a slow owner can be behind. */
const mostReports = 16

/** Not the user's doing, so nobody is told. */
const fromOwner = Annotation.define<true>()

export function openField(parent: Element, text: string, first: FieldOptions, owner: FieldOwner): Field {
  let options = first
  /** What the owner was told, oldest first, and has not answered yet. */
  let reported: string[] = []
  let received = shownText(text, first)
  let isComposed = false
  const settings = new Compartment()
  const currentText = () => view.state.doc.toString()

  const report = (changed: string) => {
    reported = [...reported, changed].slice(-mostReports)
    owner.onChange(changed)
  }
  const replaceText = (insert: string) => {
    const { from, to } = view.state.selection.main
    const { length } = view.state.doc
    view.dispatch({
      changes: { from: 0, to: length, insert },
      // Who has pasted over all of it goes on behind it.
      ...(to - from === length && { selection: { anchor: insert.length } }),
      annotations: fromOwner.of(true),
      filter: false,
    })
  }

  /** An input method writes its drafts into the text; the owner gets the outcome alone. */
  function finishComposition() {
    if (!isComposed || view.compositionStarted) return
    isComposed = false
    const outcome = shownText(currentText(), options)
    if (outcome !== currentText()) replaceText(outcome)
    report(outcome)
  }

  const view = new EditorView({
    parent,
    state: EditorState.create({
      doc: received,
      selection: { anchor: received.length },
      extensions: [
        settings.of(fieldOptions(first)),
        fieldBehaviour(
          () => options.allowLineBreaks,
          (isHeld) => owner.onSubmit(currentText(), isHeld),
        ),
        EditorView.updateListener.of((update) => {
          if (update.focusChanged) owner.onFocusChange(update.view.hasFocus)
          if (!update.docChanged || update.transactions.some((each) => each.annotation(fromOwner))) return
          if (update.view.compositionStarted) isComposed = true
          else if (!isComposed) report(currentText())
        }),
        owner.extensions,
        // The last change may still be on its way from the page into the text.
        EditorView.domEventObservers({ compositionend: () => void setTimeout(finishComposition) }),
      ],
    }),
  })

  typeTogether(view.contentDOM, {
    canWait: () => !view.state.readOnly,
    type: (text) =>
      view.dispatch(view.state.replaceSelection(text), { userEvent: 'input.type', scrollIntoView: true }),
  })

  return {
    view,
    setOptions(next) {
      if (next === options) return
      options = next
      if (!next.editable) view.contentDOM.blur()
      view.dispatch({ effects: settings.reconfigure(fieldOptions(next)) })
    },
    setText(given) {
      const wanted = shownText(given, options)
      if (view.compositionStarted || isComposed) return
      if (wanted === currentText()) reported = []
      else if (wanted === received) return
      else if (reported.includes(wanted)) reported = reported.slice(reported.indexOf(wanted) + 1)
      else {
        reported = []
        replaceText(wanted)
      }
      received = wanted
    },
  }
}
