/*
 * Walks at random through edits, undo and redo, made in an open editor and outside it, and
 * compares each result with a plain list of texts. `texts` and `now` are that list and the place
 * in it; each move changes both the real thing and the list. As the dice depend on the seed alone,
 * a failure can be repeated from the seed and count it prints.
 */
import { expect, test } from 'vitest'
import { recordAction, redoAction, undoAction } from '../action-history'
import { openModel } from './open-model-for-tests'

/** Numbers that look like chance, the same in each run. */
function dice(seed: number) {
  let state = seed
  return (sides: number) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    // Gives whole numbers from 0 to `sides - 1`. Seed 1 leads to the state 1,015,568,748, about
    // 0.236 of the range, so `roll(4)` is 0.
    return Math.floor((state / 2 ** 32) * sides)
  }
}

test.each([
  ['one kind of line end', ['\n']],
  ['two kinds', ['\n', '\r\n']],
])('undo and redo find every text again, whoever changed it in between, with %s', (name, lineEnds) => {
  for (let seed = 1; seed <= 150; seed++) {
    const roll = dice(seed)
    const id = `${name} ${seed}`
    /** What undo and redo lead through, and where the document is. */
    let texts = ['\n'.repeat(200)]
    let now = 0
    let isTyping = false
    const note = (text: string) => {
      // A new text drops whatever could have been redone: with three texts and `now` at 1, the
      // third gives way to the new one.
      texts = [...texts.slice(0, now + 1), text]
      now++
      isTyping = false
    }
    const goTo = (index: number) => {
      // Undo at the first text and redo at the last are expected to change nothing.
      if (!(index in texts)) return
      now = index
      isTyping = false
    }

    let words = 0
    const change = () => {
      const text = texts[now]!
      const at = roll(text.length + 1)
      const lineEnd = lineEnds[roll(lineEnds.length)]
      note(`${text.slice(0, at)}<${++words}>${lineEnd}${text.slice(at + roll(8))}`)
    }
    const act = () => {
      change()
      recordAction(id, texts[now - 1]!, texts[now]!)
    }
    const actTimes = (times: number) => {
      for (let time = 0; time < times; time++) act()
    }

    actTimes(roll(4))
    let open = openModel(texts[now]!, id)
    const inEditor = {
      type() {
        open.type(1 + roll(open.model.getLineCount()), `<${++words}>\n  `)
        // Typing in a row is one step of undo, so the new text replaces the previous one in the
        // list.
        if (isTyping) now--
        note(open.told.at(-1)!)
        isTyping = true
      },
      undo() {
        open.model.undo()
        goTo(now - 1)
      },
      redo() {
        open.model.redo()
        goTo(now + 1)
      },
    }
    const elsewhere = {
      act,
      'take back'() {
        const text = undoAction(id, texts[now]!)
        if (text !== undefined) note(text)
      },
      'do again'() {
        const text = redoAction(id, texts[now]!)
        if (text !== undefined) note(text)
      },
      'change the file': change,
      reopen() {
        const left = texts[now]!
        open.close()
        isTyping = false
        if (roll(3) === 0) change()
        else actTimes(roll(4))
        // Opens with the text from before the changes made meanwhile; the `follow` in the loop
        // below brings it up to date.
        open = openModel(left, id)
      },
    }
    const moves = Object.entries({ ...inEditor, ...elsewhere })
    for (let count = 0; count < 60; count++) {
      const [move, make] = moves[roll(moves.length)]!
      make()
      if (move in elsewhere) open.owned.follow(texts[now]!)
      const { known } = open.owned
      expect({ seed, count, move, known }).toEqual({ seed, count, move, known: texts[now] })
      // A model has one kind of line end, while the text may mix them.
      expect(open.model.getValue()).toBe(texts[now]!.replaceAll(/\r\n?|\n/g, open.model.getEOL()))
      // The owner answers.
      open.owned.follow(known)
    }
    open.close()
  }
})
