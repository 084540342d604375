import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { beginningOf, recordAction } from '../action-history'
import { applyEdits } from '../engine/apply-edits'
import { maxAnalysedLength } from '../engine/editor-mode'
import { flushEdits, heldChangeOf } from '../pending-edits'
import { ModelText } from './model-text'
import type { editor } from './monaco'

/** As much of the code editor's model as matters here: it knows one kind of line end. */
function openModel(text: string, documentId?: string) {
  const simplified = (value: string) => value.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n')
  let value = simplified(text)
  let version = 1
  /** What undo would lead through. */
  const states: string[] = []
  type Edit = { range: { startColumn: number; endColumn: number }; text: string }
  const applyModelEdits = ([{ range, text }]: [Edit]) => {
    value = simplified(value.slice(0, range.startColumn) + text + value.slice(range.endColumn))
    changed({ changes: [] })
  }
  let changed: (event: { changes: object[] }) => void = () => {}
  const model = {
    getValue: () => value,
    getEOL: () => '\n',
    getValueLength: () => value.length,
    getAlternativeVersionId: () => version,
    setValue(next: string) {
      value = simplified(next)
      changed({ changes: [] })
    },
    getPositionAt: (column: number) => ({ column }),
    applyEdits: applyModelEdits,
    pushStackElement() {
      if (states.at(-1) !== value) states.push(value)
    },
    pushEditOperations: (_: unknown, edits: [Edit]) => applyModelEdits(edits),
    onDidChangeContent(listener: typeof changed) {
      changed = (event) => {
        version++
        listener(event)
      }
      return { dispose() {} }
    },
  }
  /** Types at the start of a line. */
  const type = (line: number, content: string) => {
    const lines = value.split('\n')
    const rangeOffset = lines.slice(0, line - 1).join('\n').length + (line > 1 ? 1 : 0)
    value = value.slice(0, rangeOffset) + content + value.slice(rangeOffset)
    const range = { startLineNumber: line, startColumn: 1, endLineNumber: line, endColumn: 1 }
    changed({ changes: [{ range, rangeOffset, rangeLength: 0, text: content }] })
  }
  const told: string[] = []
  const owned = new ModelText(
    model as unknown as editor.ITextModel,
    text,
    (edited) => told.push(edited),
    documentId,
  )
  return { model, type, told, owned, states }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('an owner that answers late does not take back what was typed since', () => {
  const { model, type, owned } = openModel('')
  for (const letter of 'cba') type(1, letter)
  owned.follow('c')
  owned.follow('bc')
  expect(model.getValue()).toBe('abc')
  owned.follow('new')
  expect(model.getValue()).toBe('new')
})

test('what the owner writes is no edit of the user', () => {
  const { told, owned } = openModel('old')
  owned.follow('new')
  expect(told).toEqual([])
})

test('lines keep the ends that the code editor does not know', () => {
  const { type, told } = openModel('a\r\nb\nc\r\n')
  type(2, 'x')
  expect(told).toEqual(['a\r\nxb\nc\r\n'])
})

test('a long text is handed out once the typing rests, or as soon as someone needs it', () => {
  const long = '-'.repeat(maxAnalysedLength)
  const { type, told, owned } = openModel(long)
  type(1, 'b')
  type(1, 'a')
  expect(told).toEqual([])
  vi.runAllTimers()
  expect(told).toEqual([`ab${long}`])

  type(1, 'c')
  flushEdits()
  expect(told).toHaveLength(2)
  type(1, 'd')
  owned.dispose()
  expect(told.at(-1)).toBe(`dcab${long}`)
  vi.runAllTimers()
  expect(told).toHaveLength(3)
})

test.each(['\n', '\r\n'])('what is held of a long text is one small change of it (%j)', (lineEnd) => {
  const long = `first${lineEnd}second\n${'-'.repeat(maxAnalysedLength)}`
  const { type, told, owned } = openModel(long, 'pets')
  type(2, 'b')
  type(2, 'a')
  const { text, ...edit } = heldChangeOf('pets')!
  expect(text).toBe(long)
  expect(edit).toEqual({ offset: 5 + lineEnd.length, length: 0, content: 'ab' })
  owned.dispose()
  expect(told[0] === applyEdits(long, [edit])).toBe(true)
  expect(heldChangeOf('pets')).toBeUndefined()
})

test('whoever types without a pause still has a long text handed out every now and then', () => {
  const { type, told } = openModel('-'.repeat(maxAnalysedLength))
  for (let key = 0; key < 120; key++) {
    type(1, 'a')
    vi.advanceTimersByTime(100)
  }
  expect(told).toHaveLength(2)
})

test.each([
  ['plain', ['a\nb\n', 'a\nb\nc\n', 'a 😀\nb\nc\n', 'a 😁\nb\nc\n']],
  ['with a mark and two kinds of line ends', ['\uFEFFa\r\nb\n', '\uFEFFa\r\nb\nc\n', '\uFEFFa 😀\r\nb\nc\n']],
  ['that had another kind of line end', ['a\nb\r\nc\n', 'a\nb\nc\n', 'a\nb\nd\n']],
])('undo leads through what was done before and beside the editor, in a text %s', (name, texts) => {
  const act = (from: number, to: number) => {
    for (let at = from + 1; at <= to; at++) recordAction(name, texts[at - 1]!, texts[at]!)
  }
  const shown = texts.map((text) => text.replace(/\uFEFF|\r/g, ''))
  act(0, 1)
  const { owned, states, told, type } = openModel(beginningOf(name, texts[1]!), name)
  owned.follow(texts[1]!)
  expect(states).toEqual([...new Set(shown.slice(0, 2))])
  act(1, texts.length - 1)
  owned.follow(texts.at(-1)!)
  expect(states).toEqual([...new Set(shown)])
  expect(told).toEqual([])
  type(2, 'x')
  expect(told).toEqual([texts.at(-1)!.replace('b', 'xb')])
})
