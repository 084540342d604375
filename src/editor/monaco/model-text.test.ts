/*
 * Checks how a model and its owner exchange texts: type stands for the user, follow brings in the
 * owner's text, and told gathers what the owner is given. Short texts are handed out with each
 * key, while long ones are held until a timer, a flush or the end of the model. The later tests
 * lead undo and redo through steps from the document's history as well as typed ones.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { flushEdits, heldChangeOf } from '../../base/held-edits'
import { historyOf } from '../document-history'
import { applyEdits } from '../engine/apply-edits'
import { maxAnalysedLength } from '../engine/editor-mode'
import { openModel } from './test/open-model'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('an owner that answers late does not take back what was typed since', () => {
  const { model, type, owned } = openModel('')
  for (const letter of 'cba') type(1, letter)
  // The typing handed out c, bc and abc. The first two come back late and are passed over; a text
  // that was never handed out, as below, replaces the model's.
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
  type(2, '\n')
  type(1, '\n')
  type(6, '\n')
  expect(told.at(-1)).toBe('\r\na\r\n\nxb\nc\r\n\r\n')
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
  // Disposing has handed out the held edit already; a timer left behind would tell the owner a
  // fourth time.
  vi.runAllTimers()
  expect(told).toHaveLength(3)
})

test.each(['\n', '\r\n'])('what is held of a long text is one small change of it (%j)', (lineEnd) => {
  const long = `first${lineEnd}second\n${'-'.repeat(maxAnalysedLength)}`
  const { type, told, close } = openModel(long, 'pets')
  type(2, 'b')
  type(2, 'a')
  const { text, ...edit } = heldChangeOf('pets')!
  expect(text).toBe(long)
  expect(edit).toEqual({ offset: 5 + lineEnd.length, length: 0, content: 'ab' })
  close()
  // Compared outside of expect, so that a failure doesn't print two long texts.
  expect(told[0] === applyEdits(long, [edit])).toBe(true)
  expect(heldChangeOf('pets')).toBeUndefined()
})

test('whoever types without a pause still has a long text handed out every now and then', () => {
  const { type, told } = openModel('-'.repeat(maxAnalysedLength))
  // The keys come 100 ms apart for 12 seconds, so a timer that starts anew with each key is not
  // enough.
  for (let key = 0; key < 120; key++) {
    type(1, 'a')
    vi.advanceTimersByTime(100)
  }
  expect(told).toHaveLength(2)
})

// The two faces differ in the second half of their surrogate pair, so a change found by single
// characters would begin inside one.
test.each([
  ['plain', ['a\nb\n', 'a\nb\nc\n', 'a 😀\nb\nc\n', 'a 😁\nb\nc\n']],
  ['with a mark and two kinds of line ends', ['\uFEFFa\r\nb\n', '\uFEFFa\r\nb\nc\n', '\uFEFFa 😀\r\nb\nc\n']],
  ['that had another kind of line end', ['a\nb\r\nc\n', 'a\nB\nc\n', 'a\nB\nd\n']],
])('undo leads through what was done before and beside the editor, in a text %s', (name, texts) => {
  const edit = (to: number) => historyOf(name).edit(texts[to - 1]!, texts[to]!)
  edit(1)
  const { owned, told, type, model } = openModel(texts[1]!, name)
  for (let to = 2; to < texts.length; to++) edit(to)
  owned.follow(texts.at(-1)!)
  expect(told).toEqual([])
  type(2, 'x')
  const typed = texts.at(-1)!.replace(/b/i, 'x$&')
  // Taking the entries out leaves told empty for the undo steps that follow.
  expect(told.splice(0)).toEqual([typed])
  // Undo goes back to texts[0], which the model never held: that step was made before it was
  // opened.
  while (model.canUndo()) model.undo()
  expect(told.splice(0)).toEqual(texts.toReversed())
  while (model.canRedo()) model.redo()
  expect(told).toEqual([...texts.slice(1), typed])
})

test('what a formatter has changed in thousands of lines comes in, and is taken back, at once', () => {
  // The time measured below has to be real.
  vi.useRealTimers()
  const before = "- name: 'a'\n".repeat(60_000)
  const after = before.replaceAll("'", '"')
  const edits = [...before.matchAll(/'a'/g)].map(({ index }) => ({
    offset: index,
    length: 3,
    content: '"a"',
  }))
  const { told, model, owned } = openModel(before, 'formatted')
  const start = performance.now()
  historyOf('formatted').join(before, edits, after)
  owned.follow(after)
  model.undo()
  flushEdits()
  expect([told.length, told[0] === before]).toEqual([1, true])
  // Each edit once copied all that stands between them: 40 seconds.
  expect(performance.now() - start).toBeLessThan(10_000)
})
