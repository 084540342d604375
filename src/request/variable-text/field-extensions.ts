import {
  acceptCompletion,
  autocompletion,
  type CompletionContext,
  type CompletionResult,
  closeCompletion,
  moveCompletionSelection,
} from '@codemirror/autocomplete'
import { history, historyKeymap, insertNewline, standardKeymap } from '@codemirror/commands'
import { EditorState, type Extension, Facet, Prec, type TransactionSpec } from '@codemirror/state'
import { Decoration, EditorView, keymap, placeholder } from '@codemirror/view'
import type { EditorVariable } from '../model/editor-variables'
import { completeReference, findReferences } from '../model/variable-references'
import { lineBreaks, shownText, type TextRules } from './field-text'
import { referenceAttributes } from './reference-attributes'

const knownVariables = Facet.define<readonly EditorVariable[], readonly EditorVariable[]>({
  combine: ([variables = []]) => variables,
})

const markedReferences = EditorView.decorations.compute(['doc', knownVariables], (state) =>
  Decoration.set(
    findReferences(state.doc.toString(), state.facet(knownVariables)).map((reference) =>
      Decoration.mark({ attributes: referenceAttributes(reference) }).range(reference.from, reference.to),
    ),
  ),
)

function variableCompletions({ state, pos }: CompletionContext): CompletionResult | null {
  const found = completeReference(state.doc.toString(), pos, state.facet(knownVariables))
  return (
    (found && {
      from: found.from,
      to: found.to,
      filter: false,
      options: found.options.map(({ variable, insert }) => ({
        label: variable.name,
        detail: variable.type,
        apply: insert,
      })),
    }) ??
    null
  )
}

/** Line breaks and length, whatever way a text comes in. An input method is left alone until it is done. */
function keepRules(rules: TextRules): Extension {
  const { maxLength, allowLineBreaks } = rules
  return [
    EditorState.transactionFilter.of((transaction): TransactionSpec | readonly TransactionSpec[] => {
      if (!transaction.docChanged || transaction.isUserEvent('input.type.compose')) return transaction
      const text = transaction.newDoc.toString()
      // A long text of the owner may shrink, not grow.
      const most = Math.max(maxLength, transaction.startState.doc.length)
      const changes = allowLineBreaks
        ? []
        : [...text.slice(0, most).matchAll(lineBreaks)].map(({ 0: found, index }) => ({
            from: index,
            to: index + found.length,
          }))
      if (text.length > most) changes.push({ from: most, to: text.length })
      return changes.length > 0 ? [transaction, { changes, sequential: true }] : transaction
    }),
    // What is pasted or typed gives way, not what stands behind it.
    EditorView.clipboardInputFilter.of((text, state) =>
      shownText(text.slice(0, roomIn(state, maxLength)), rules),
    ),
    EditorView.inputHandler.of((view, from, to, text) => {
      const room = maxLength - view.state.doc.length + (to - from)
      if (text.length <= room || view.compositionStarted) return false
      const insert = text.slice(0, Math.max(0, room))
      if (insert)
        view.dispatch({ changes: { from, to, insert }, selection: { anchor: from + insert.length } })
      return true
    }),
  ]
}

function roomIn({ doc, selection }: EditorState, maxLength: number): number {
  const { from, to } = selection.main
  return Math.max(0, maxLength - doc.length + (to - from))
}

const hasNoSelection = (_: Event, { state }: EditorView): boolean => state.selection.main.empty

export interface FieldOptions extends TextRules {
  variables: readonly EditorVariable[]
  editable: boolean
  disabled: boolean
  placeholder: string
  ariaLabel: string
  invalid: boolean
  /** Else arrow keys lead here. */
  isTabStop: boolean
}

/** What may change while a field lives. */
export const fieldOptions = ({
  variables,
  editable,
  disabled,
  ariaLabel,
  invalid,
  isTabStop,
  ...options
}: FieldOptions): Extension => [
  knownVariables.of(variables),
  EditorView.editable.of(editable),
  EditorState.readOnly.of(!editable),
  placeholder(options.placeholder),
  keepRules(options),
  EditorView.contentAttributes.of({
    'aria-label': ariaLabel,
    tabindex: isTabStop ? '0' : '-1',
    'aria-multiline': String(options.allowLineBreaks),
    'aria-invalid': String(invalid),
    'aria-disabled': String(disabled),
    'aria-readonly': String(!editable),
    spellcheck: 'false',
    autocapitalize: 'off',
    autocomplete: 'off',
  }),
]

/** Whether the key that was pressed last is held. */
let isHeld = false

/** @param submit what Enter does; when it answers false, Enter begins a new line where there may be one */
export const fieldBehaviour = (
  allowsLineBreaks: () => boolean,
  submit: (isHeld: boolean) => boolean,
): Extension => [
  EditorView.domEventObservers({
    keydown({ repeat }) {
      isHeld = repeat
    },
  }),
  // A text goes back as it came: a return before a line feed is a character like any other.
  EditorState.lineSeparator.of('\n'),
  history(),
  // With nothing selected the engine would copy or cut the whole line.
  EditorView.domEventHandlers({ copy: hasNoSelection, cut: hasNoSelection }),
  markedReferences,
  autocompletion({
    override: [variableCompletions],
    defaultKeymap: false,
    icons: false,
    tooltipClass: () => 'kr-variable-completions',
  }),
  Prec.highest(
    keymap.of([
      { key: 'ArrowDown', run: moveCompletionSelection(true) },
      { key: 'ArrowUp', run: moveCompletionSelection(false) },
      { key: 'PageDown', run: moveCompletionSelection(true, 'page') },
      { key: 'PageUp', run: moveCompletionSelection(false, 'page') },
      { key: 'Escape', run: closeCompletion },
      { key: 'Tab', run: acceptCompletion },
      { key: 'Enter', run: acceptCompletion },
      {
        key: 'Enter',
        shift: (view) => allowsLineBreaks() && insertNewline(view),
        run: (view) => submit(isHeld) || !allowsLineBreaks() || insertNewline(view),
      },
    ]),
  ),
  keymap.of([...historyKeymap, ...standardKeymap]),
]
