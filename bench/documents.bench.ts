import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { changeBetween } from '../src/base/text-change'
import { createDocumentDrafts } from '../src/documents/document-drafts'
import { createDocumentStore } from '../src/documents/document-store'
import { changedParts } from '../src/editor/diff/changed-parts'
import { EditedText } from '../src/editor/monaco/edited-text'
import { DocumentFiles } from '../src/host/documents/document-files'
import { type Figure, median } from './frame'
import { largeDocument } from './large-document'

/** What a document of 13 MB costs while somebody types, and on its way to the disk and back. */
export async function run(): Promise<Figure[]> {
  const text = largeDocument()
  const parse = await median(() => JSON.parse(text))
  const figure = async (name: string, work: () => unknown): Promise<Figure> => {
    const ms = await median(work)
    return { name, ms, ratio: ms / parse }
  }

  let stored = 0
  const drafts = createDocumentDrafts({
    records: {
      read: async () => new Map(),
      leave: () => {},
      bring: async () => {},
      forget: async () => {},
      write: async (changes) => {
        for (const value of changes.values()) if (typeof value === 'string') stored += value.length
      },
    },
    needsText: () => true,
    onWritten: () => {},
  })
  const store = createDocumentStore({ ...drafts, keep: (open) => drafts.keep(open) })
  await drafts.restore()
  await store.getState().importText('large.json', text)
  await drafts.flush()
  const { id } = store.getState().documents[0]!
  stored = 0
  let keys = 0
  const middle = Math.trunc(text.length / 2)
  /** Flat, as an editor hands it over. */
  const typed = Array.from({ length: 20 }, (_, key) =>
    Buffer.from(`${text.slice(0, middle)}${'x'.repeat(key + 1)}${text.slice(middle)}`).toString(),
  )

  const edited = new EditedText(text)
  let known = text
  const type = () => {
    edited.change({ rangeOffset: middle, rangeLength: 0, text: 'x' })
    return edited.toString()
  }

  const home = mkdtempSync(join(tmpdir(), 'korrindal-bench-'))
  const path = join(home, 'large.json')
  writeFileSync(path, text)
  const files = new DocumentFiles(home, () => {})
  const { documents } = await files.open([path])
  let { hash } = documents[0]!
  try {
    const pause = await figure('a pause in typing: the draft is stored', () => {
      store.getState().update(id, typed[keys++ % 20]!)
      return drafts.flush()
    })
    return [
      { name: 'JSON.parse of the same text (the measure)', ms: parse, ratio: 1 },
      await figure('a key press reaches the store', () => store.getState().update(id, typed[keys++ % 20]!)),
      { ...pause, note: `${Math.round(stored / 5)} characters` },
      await figure('a pause in typing: those who follow the text get its change', () => {
        const next = type()
        changeBetween(known, next)
        known = next
      }),
      await figure('the same, if they looked into the text', () => /^\s*\{/.test(type())),
      await figure('what differs from a file that another program changed', () =>
        changedParts(text, typed[0]!),
      ),
      await figure('a file is read, decoded and hashed', () => files.load(documents[0]!.id)),
      await figure('a file is saved and synced', async () => {
        const answer = await files.save(documents[0]!.id, typed[keys++ % 20]!, hash)
        hash = answer.document!.hash
      }),
      await figure('the same, merely written', () => writeFileSync(path, readFileSync(path))),
    ]
  } finally {
    await files.close()
    rmSync(home, { recursive: true, force: true })
  }
}
