import { type KeyboardEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { latinKey } from '../../base/latin-key'
import { readingKey } from '../../ui-kit/reading-direction'
import type { Dialect } from '../model/dialect'
import type { SchemaTreeNode } from '../model/flatten-schema-tree'
import { mayHoldFields, type RowEdit } from '../model/tree-edits'
import { typesIn } from '../model/tree-types'
import { rowAt } from './row-at'
import { TypedType, typeByWord } from './typed-type'

interface Table {
  nodes: readonly SchemaTreeNode[]
  editable: boolean
  dialect: Dialect
  edit: (node: SchemaTreeNode, edit: RowEdit) => boolean
  toggle: (node: SchemaTreeNode) => void
  /** Back or forward through the edits. Without it the owner hears of the keys. */
  step?: (from: 'past' | 'future') => void
  focus: (node: SchemaTreeNode, cell?: string) => void
  move: (node: SchemaTreeNode, by: number, cell?: string) => void
}

/** Everything that the table's mouse does, by keyboard: the control with the focus says what a key is about. */
export function useTableKeys(table: Table) {
  const latest = useRef(table)
  latest.current = table
  const [typed] = useState(
    () =>
      new TypedType((id, word) => {
        const { nodes, dialect, edit } = latest.current
        const node = nodes.find((each) => each.id === id)
        const type = node && typeByWord(word, node, typesIn(dialect))
        return type !== undefined && edit(node!, { kind: 'type', type })
      }),
  )
  return (event: KeyboardEvent<HTMLElement>) => {
    if (event.nativeEvent.isComposing || !press(event, typed, () => latest.current)) return
    event.preventDefault()
    event.stopPropagation()
  }
}

/** Whether the table has a use for the key. */
function press(event: KeyboardEvent, typed: TypedType, now: () => Table): boolean {
  const { key, target } = event
  const isLetter = key.length === 1 && key !== ' ' && !event.ctrlKey && !event.metaKey && !event.altKey
  if (!isLetter && key !== 'Shift') {
    const isNoType = flushSync(() => typed.end())
    if (isNoType && key === 'Enter' && !event.shiftKey && !event.altKey) return true
  }
  const { nodes, editable, toggle, step, focus, move } = now()
  const input =
    target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement ? target : undefined
  const isCommand = event.ctrlKey || event.metaKey
  const letter = latinKey(event)
  if (isCommand && (letter === 'z' || letter === 'y')) {
    // What is still being typed is the input's own to undo.
    if (!step || input?.dataset.ownEscape) return false
    step(event.shiftKey || letter === 'y' ? 'future' : 'past')
    return true
  }

  const hasLines = target instanceof HTMLTextAreaElement
  if (hasLines && !isCommand && !event.altKey && (!event.shiftKey || key !== 'Enter')) return false

  const { index = -1, cell } = rowAt(target) ?? {}
  const node = nodes[index]
  const by = key === 'ArrowDown' ? 1 : key === 'ArrowUp' ? -1 : 0
  if (isCommand) {
    if (by && node?.sortable && editable) move(node, by, cell)
    return by !== 0
  }
  if (key === 'Enter' && node) return enter(event, index, input, now)
  if (event.altKey) return false
  if (by) {
    // Where the row with the focus went, the list has it: then the way leads to the first row.
    const next = nodes[index + by]
    if (next) focus(next, cell)
    return true
  }
  if (input || !node) return false
  if (key === 'ArrowLeft' || key === 'ArrowRight') {
    if (node.expandable && node.expanded === (readingKey(event) === 'ArrowLeft')) toggle(node)
    return true
  }
  if (cell !== 'type' || !isLetter) return false
  typed.type(key, node)
  return true
}

/** Ends the typing, and goes on to the next control or to a new field. */
function enter(
  { shiftKey, altKey }: KeyboardEvent,
  index: number,
  input: HTMLInputElement | HTMLTextAreaElement | undefined,
  now: () => Table,
): boolean {
  if (input) flushSync(() => input.blur())
  // Leaving the input may have renamed the row.
  const { nodes, editable, edit } = now()
  const node = nodes[index]
  if (node && (shiftKey || altKey)) {
    const isPossible = altKey ? mayHoldFields(node) : node.kind === 'property' && !node.readOnly
    const isAdded = editable && isPossible && edit(node, { kind: altKey ? 'add-nested' : 'add-below' })
    if (!isAdded) input?.focus()
    return true
  }
  if (input?.ariaInvalid) input.focus()
  else if (input) controlAfter(input)?.focus()
  return input !== undefined
}

function controlAfter(control: HTMLElement): HTMLElement | undefined {
  const list = control.closest('.kr-schema-list')!
  const controls = [...list.querySelectorAll<HTMLElement>('[data-cell]:not(:disabled)')]
  return controls[controls.indexOf(control) + 1]
}
