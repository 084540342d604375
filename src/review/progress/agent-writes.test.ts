// @vitest-environment jsdom
import { IDBFactory } from 'fake-indexeddb'
import { expect, test, vi } from 'vitest'
import { randomSequence } from '../../base/test/random-sequence'
import type { ReviewFinding } from '../model/findings'
import { changedLines, withMarks } from '../model/line-marks'
import { withRenames } from '../model/renames'
import { change, lines, snapshotOf, workspaceOf } from '../model/test/records'
import { followRenames } from './follow-renames'
import { useReviewProgressStore } from './progress-store'
import { isAllRead, markRead, openReadMarks, useReadMarks } from './read-marks'
import { openReviewRecords } from './review-records'
import { judge, openTriage } from './triage'

/**
 * The text of each file under its path. Read only, because earlier states are kept and may be
 * returned to.
 */
type Texts = ReadonlyMap<string, string>

/**
 * All random choices draw on this one sequence in turn, so a call that is added or left out shifts
 * those after it.
 */
const random = randomSequence(11)
/**
 * A whole number from 0 to `count - 1`, and 0 for a count of 0, so a file with nothing but its
 * first line still gets a usable place.
 */
const below = (count: number) => Math.floor(random() * count)

/** What agents do to a file: lines go, move, come, are indented or edited; and the file gets another name. */
const edits: ((lines: string[], at: number) => void)[] = [
  (all, at) => void all.splice(at, 1 + below(3)),
  (all, at) => void all.splice(below(all.length), 0, ...all.splice(at, 1)),
  (all, at) => void all.splice(at, 0, `new ${below(1e6)}`),
  (all, at) => void all.splice(at, 5, ...all.slice(at, at + 5).map((line) => `  ${line}`)),
  (all, at) => void all.splice(at, 1, `${all[at]}, edited`),
]

/**
 * Changes one file in a copy: one time in ten it gets a new name with the same text, otherwise one
 * of the edits is made.
 */
function edited(texts: Texts): Texts {
  const next = new Map(texts)
  const [path, text] = [...texts][below(texts.size)]!
  if (random() < 0.1) {
    next.delete(path)
    next.set(`${path}-${below(100)}`, text)
    return next
  }
  // The first line stays, so that each file always has a change to be shown.
  const [first, ...all] = text.split('\n').slice(0, -1)
  edits[below(edits.length)]!(all, below(all.length))
  // The last line break was cut off with the empty piece that `split` leaves behind it, and comes
  // back here.
  return next.set(path, [first, ...all].map((line) => `${line}\n`).join(''))
}

test('while an agent writes, nothing stays read or reviewed that has changed, and no decision is lost', async () => {
  vi.stubGlobal('indexedDB', new IDBFactory())
  const root = '/project'
  await openReviewRecords(root)
  openTriage(root)
  openReadMarks(root)
  // Every fourth line is the same bracket in all files, so the text of a line alone does not tell
  // which one it is.
  const file = (name: string) => lines(40, (line) => (line % 4 ? `${name} ${line}` : '}'))
  const base = new Map(['a', 'b', 'c'].map((name) => [name, file(name)]))
  /** Texts that were looked at as a whole, under their names. */
  const [reviewed, read] = [new Set<string>(), new Set<string>()]
  const decided: string[] = []
  // All four files start with a line that the base does not have, and `d` is not in the base at
  // all.
  const past: Texts[] = [new Map([...base, ['d', file('d')]].map(([name, text]) => [name!, `new\n${text}`]))]

  for (let round = 0; round < 500; round++) {
    // Now and then somebody takes back what was done last.
    const texts = random() < 0.1 ? (past.at(-below(5) - 1) ?? past[0]!) : edited(past.at(-1)!)
    // A state that was taken back is added too, so the next edit goes on from there.
    past.push(texts)
    // The names of the base belong here as well, or a file that was renamed or is gone would not
    // show up as a change.
    const paths = [...new Set([...base.keys(), ...texts.keys()])]
    const changes = withRenames(
      paths
        .map((path) => change(path, base.get(path) ?? '', texts.get(path) ?? ''))
        .filter(({ hunks }) => hunks.length > 0),
    )
    const snapshot = { ...snapshotOf(Object.fromEntries(texts)), root }
    const workspace = workspaceOf(snapshot, changes)
    followRenames(snapshot, workspace)
    const { activate, update } = useReviewProgressStore.getState()
    activate({ root, language: 'en' }, workspace)

    const { files } = useReviewProgressStore.getState()
    // A decided finding may have been closed on the way, which does not count as lost.
    const known = Object.values(files).flatMap(({ findings, closed = [] }) => [...findings, ...closed])
    expect(decided.filter((id) => !known.some((finding) => finding.id === id))).toEqual([])
    for (const one of changes) {
      const { path, after } = one
      const name = `${path}\n${after}`
      const lines = [...changedLines(one)]
      // Both checks come before this round marks anything, so they test only what was carried over
      // from earlier rounds. Changes without changed lines are left out of the first.
      if (files[path]?.status === 'done' && lines.length > 0) expect(reviewed).toContain(name)
      if (isAllRead(useReadMarks.getState().marks, one)) expect(read).toContain(name)
      if (lines.length === 0 || random() < 0.5) continue
      for (const block of one.hunks.keys()) markRead(one, block, true)
      read.add(name)
      // Findings and closed ones from before go back in with the update, since the next round
      // looks for the decided ids among both.
      const findings = [...(files[path]?.findings ?? [])]
      if (decided.length < 20) {
        const id = `${round} ${path}`
        findings.push({ id, path, ...lines[below(lines.length)]!, title: id } as ReviewFinding)
        decided.push(id)
      }
      const { closed } = files[path] ?? {}
      const judged = withMarks('', one, lines)
      update({ [path]: { status: 'done', completed: 1, total: 1, judged, findings, closed } })
      reviewed.add(name)
      // There is an id by now, as the first pass has added one. After the twentieth, the last one
      // is decided over and over.
      judge(decided.at(-1)!, random() < 0.5 ? 'confirmed' : 'dismissed')
    }
  }
})
