// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { documentText } from '../../assistant/document-text'
import { flushEdits } from '../../base/held-edits'
import { randomSequence } from '../../base/test/random-sequence'
import type { Conversation } from '../../chat/conversation/conversation'
import { type Direction, forgetHistory } from '../../editor/document-history'
import { maxAnalysedLength } from '../../editor/engine/editor-mode'
import { openModel } from '../../editor/monaco/test/open-model'
import { createDocumentDrafts } from '../document-drafts'
import { browserRecords } from '../records/browser-records'
import { crashingDatabase } from '../test/crashing-database'
import { useDocumentStore } from '../use-document-store'
import { changeText, goBack } from './edit-document'

/**
 * Time stands still unless a move pushes it on, so how edits are grouped by time does not depend
 * on how fast the test runs.
 */
let clock = 1_000_000
beforeEach(() => void vi.spyOn(performance, 'now').mockImplementation(() => clock))

const lines = '\n'.repeat(200)
// Each case gives a name, the line ends that edits insert, the first text and how many random runs
// it gets.
test.each([
  ['one kind of line end', ['\n'], lines, 150],
  ['two kinds', ['\n', '\r\n'], lines, 150],
  // Its editor holds back what is typed until somebody needs it.
  ['a long text', ['\n'], `${lines}${'-'.repeat(maxAnalysedLength)}`, 3],
])(
  'undo and redo find every text again, whoever changed it, wherever they are pressed: %s',
  async (name, lineEnds, beginning, seeds) => {
    // The seed alone decides the moves of a run, so a failing run can be repeated.
    for (let seed = 1; seed <= seeds; seed++) {
      const next = randomSequence(seed)
      const roll = (sides: number) => Math.floor(next() * sides)
      const id = `${name} ${seed}`
      const facts = { id, name: 'Pets', path: '/pets.yaml', hash: '0', dirty: false, closed: false }
      useDocumentStore.setState({ documents: [{ ...facts, value: beginning }], activeId: id, conflicts: [] })
      const store = useDocumentStore.getState()
      const disk = crashingDatabase()
      const openDrafts = () =>
        createDocumentDrafts({
          records: browserRecords(disk.connect().database),
          needsText: () => true,
          onWritten: () => {},
        })
      let drafts = openDrafts()
      await drafts.restore()
      /** As the store does, which also hears of what an editor still holds. */
      const keep = () => {
        drafts.keep(useDocumentStore.getState())
        return drafts.flush()
      }
      const stored = () => useDocumentStore.getState().documents[0]!

      /** What undo and redo lead through, and where the document is. */
      let texts = [beginning]
      let now = 0
      /** What is typed on there belongs to the latest step. */
      let stretch: string | undefined
      // Keeps the expected history. With texts a, b, c and now at 1, an edit elsewhere gives a, b,
      // new and now 2: what could be redone is cut off. An edit in the same stretch leaves now at
      // 1 and gives a, new.
      const note = (text: string, where?: string) => {
        if (where === undefined || where !== stretch) now++
        texts = [...texts.slice(0, now), text]
        stretch = where
      }

      // Numbers each inserted word, so that two different edits do not lead to the same text by
      // chance.
      let words = 0
      // Puts a word in at one of the first 201 offsets and takes out up to seven characters after
      // it. With two kinds of line end the cut may fall between the two characters of one.
      const edited = (text: string) => {
        const at = roll(lines.length + 1)
        const lineEnd = lineEnds[roll(lineEnds.length)]
        return `${text.slice(0, at)}<${++words}>${lineEnd}${text.slice(at + roll(8))}`
      }
      const change = (field?: string) => {
        const text = edited(texts[now]!)
        changeText(id, () => text, field)
        note(text, field)
      }

      /** What came in lies below the user's own steps elsewhere: undo leads through other texts then. */
      const learn = () => {
        // Lets held edits reach the store, then tells the editor what is stored, so both agree
        // before the next step.
        const settle = () => {
          flushEdits()
          editor?.owned.follow(stored().value)
          return stored().value
        }
        const latest = settle()
        // Undoes down to the lowest text, counting the steps in now, then redoes to the top and
        // collects each text. With two steps below and one above, now is 2 and four texts are
        // found, so a single undo leads back to where it began.
        for (now = 0; goBack(id, 'undo').length > 0; now++) settle()
        texts = [settle()]
        while (goBack(id, 'redo').length > 0) texts.push(settle())
        for (let step = texts.length - 1; step > now; step--) goBack(id, 'undo')
        expect(settle() === latest).toBe(true)
        stretch = undefined
      }

      const open = () => openModel(stored().value, id, (text) => store.update(id, text))
      let editor: ReturnType<typeof open> | undefined = open()
      const go = (direction: Direction) => {
        // With an editor open, a coin decides between the undo of its model and goBack. Both have
        // to arrive at the same text.
        const isInEditor = editor && roll(2) === 0
        if (!isInEditor) goBack(id, direction)
        else if (direction === 'undo') editor!.model.undo()
        else editor!.model.redo()
        // At either end of the history there is no such place, and the document is expected to
        // stay as it is.
        const place = now + (direction === 'undo' ? -1 : 1)
        if (place in texts) now = place
        stretch = undefined
      }
      const moves = {
        // Typing in a row shares the stretch "editor", so one undo is expected to take back all of
        // it.
        type() {
          if (!editor) return
          editor.type(1 + roll(150), `<${++words}>\n  `)
          flushEdits()
          note(stored().value, 'editor')
        },
        'replace everywhere'() {
          if (!editor) return
          const { model } = editor
          // The stack elements on both sides set the three edits apart from the typing around
          // them, and they count as one step.
          model.pushStackElement()
          const edits = [3, 5, 9].map((line) => ({
            range: { startLineNumber: line, startColumn: 1, endLineNumber: line + 1, endColumn: 1 },
            text: `<${++words}>\n`,
          }))
          model.pushEditOperations([], edits, () => null)
          model.pushStackElement()
          flushEdits()
          note(stored().value)
        },
        explorer: () => change(),
        assistant() {
          // It works on what it has read, and not on the text that it replaces.
          const text = edited(documentText({ documentId: id } as Conversation))
          changeText(id, () => text)
          note(text)
        },
        designer: () => change('name'),
        'another field': () => change('description'),
        async 'a pause'() {
          // Five seconds end a stretch in a field, so the next edit there is a step of its own.
          // Typing in the editor goes on in its stretch.
          clock += 5000
          if (stretch !== 'editor') stretch = undefined
          await keep()
        },
        async 'a crash'() {
          const line = 1 + roll(150)
          // Half of the time something is typed and not flushed here, so that keep has to store
          // what the editor still holds.
          if (roll(2) === 0) editor?.type(line, `<${++words}>`)
          await keep()
          // The page that is gone hands out no more; only this test wants to know what was typed there.
          const isOpen = editor !== undefined
          editor?.close()
          // Taken before the drafts are restored: they must bring back exactly this text, as the
          // check after the move compares it with the store. Nothing can be undone past it.
          texts = [stored().value]
          now = 0
          stretch = undefined
          // The history lives in memory, which a real crash would empty. Here it has to be
          // forgotten by hand.
          forgetHistory(id)
          drafts = openDrafts()
          useDocumentStore.setState(await drafts.restore())
          editor = isOpen ? open() : undefined
        },
        async 'another program'() {
          const value = edited(texts[now]!)
          flushEdits()
          const change = { id, path: '/pets.yaml', value, hash: `${++words}`, missing: false }
          // The file changes on disk, and resolve is then called with either answer. What undo
          // leads through afterwards cannot be told beforehand, so learn reads it from the
          // history.
          await store.diskChanged(change)
          store.resolve(id, roll(2) === 0)
          learn()
        },
        // Touches no text and no expected step: saving must not disturb undo.
        save() {
          useDocumentStore.setState(({ documents }) => ({
            documents: documents.map((document) => ({ ...document, dirty: false })),
          }))
        },
        'close or open the editor'() {
          if (editor) editor.close()
          editor = editor ? undefined : open()
          // Typing in an editor that is opened again begins a new step.
          if (stretch === 'editor') stretch = undefined
        },
        // Listed under two names, undo is drawn twice as often as redo, which leads deeper into
        // the history.
        undo: () => go('undo'),
        'undo again': () => go('undo'),
        redo: () => go('redo'),
      }
      const names = Object.keys(moves) as (keyof typeof moves)[]
      for (let count = 0; count < 80; count++) {
        const move = names[roll(names.length)]!
        await moves[move]()
        flushEdits()
        const isRight = stored().value === texts[now]
        // The texts are compared first, and the object with seed, count and move is built only for
        // a failure, to tell where it happened.
        if (!isRight)
          expect({ seed, count, move, text: stored().value }).toEqual({ seed, count, move, text: texts[now] })
        // The owner answers.
        editor?.owned.follow(stored().value)
        const { model } = editor ?? {}
        // The model has one kind of line end for the whole text, so the expected text is brought
        // to that kind before they are compared.
        if (model) expect(model.getValue() === texts[now]!.replaceAll(/\r\n?|\n/g, model.getEOL())).toBe(true)
      }
      // Closed before the next run, which opens an editor for a document of its own.
      editor?.close()
    }
  },
)
