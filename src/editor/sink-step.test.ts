import { expect, test } from 'vitest'
import { randomSequence } from '../base/test/random-sequence'
import { DocumentHistory } from './document-history'
import { applyEdits } from './engine/apply-edits'

/** Words that stand for what was typed and what came in. */
const text = Array.from({ length: 40 }, (_, at) => `line ${at}\n`).join('')

test('whoever takes back their own words leaves alone what came in meanwhile', () => {
  const history = new DocumentHistory()
  history.edit(text, text.replace('line 7\n', 'line 7 mine\n'))
  const mine = history.text!
  history.edit(mine, mine.replace('line 30\n', ''))
  const before = history.text!
  const insert = { offset: 0, length: 0, content: 'theirs\n' }
  const change = { offset: before.indexOf('line 20'), length: 7, content: 'their line' }
  history.join(before, [insert, change], applyEdits(before, [insert, change]))
  const pulled = `theirs\n${text.replace('line 20', 'their line')}`
  history.go('undo')
  expect(history.text).toBe(pulled.replace('line 7\n', 'line 7 mine\n'))
  history.go('undo')
  expect(history.text).toBe(pulled)
  history.go('undo')
  expect(history.text).toBe(text)
  for (let step = 0; step < 3; step++) history.go('redo')
  expect(history.text).toBe(pulled.replace('line 7\n', 'line 7 mine\n').replace('line 30\n', ''))
})

test('any edits and changes of a file can be taken back and done again', () => {
  const next = randomSequence(5)
  const random = (below: number) => Math.floor(next() * below)
  for (let round = 0; round < 300; round++) {
    const history = new DocumentHistory()
    history.begin(text)
    for (let step = 0; step < 12; step++) {
      const before = history.text!
      const places = [random(before.length), random(before.length)].sort((a, b) => a - b) as [number, number]
      const edits = places.map((offset, at) => ({
        offset,
        length: Math.min(random(9), (places[at + 1] ?? before.length) - offset),
        content: `${step}`.repeat(random(5)),
      }))
      if (places[0] + edits[0]!.length >= places[1]) continue
      const after = applyEdits(before, edits)
      if (random(3) === 0) history.join(before, edits, after)
      else history.edit(before, after, random(2) ? 'field' : undefined)
    }
    const last = history.text
    while (history.can('undo')) history.go('undo')
    expect(history.text).toBe(text)
    while (history.can('redo')) history.go('redo')
    expect(history.text).toBe(last)
  }
})
