import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { flushEdits, holdEdit } from '../base/held-edits'
import { randomSequence } from '../base/test/random-sequence'
import { readDiskText } from '../host/documents/disk-text'
import { crashingDatabase } from './test/crashing-database'
import { buildHost, openApplication } from './test/killable-application'

const rounds = 200
// Another seed tries other accidents.
const seed = Number(process.env.KORRINDAL_FAULT_SEED ?? 1)

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))
/** Half a second in which everything had its turn, on a busy machine too. */
const rest = async () => {
  for (let turn = 0; turn < 50; turn++) await pause(10)
}
const onDisk = (path: string) => (existsSync(path) ? readFileSync(path, 'utf8') : null)

test(`nothing is lost in ${rounds} rounds of edits, saves, foreign changes and crashes (KORRINDAL_FAULT_SEED=${seed})`, async () => {
  const home = mkdtempSync(join(tmpdir(), 'korrindal-faults-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  const hostScript = await buildHost(join(home, 'host'))
  const storage = crashingDatabase(() => pause(random(8)))
  const next = randomSequence(seed)
  const random = (below: number) => Math.floor(next() * below)

  mkdirSync(join(home, 'documents'))
  const paths = ['a', 'b', 'c', 'd'].map((name) => join(home, 'documents', `${name}.yaml`))
  /** Every text that anybody wrote. */
  const texts = new Set<string>()
  const newText = (author: string) => {
    const text = `${author} ${texts.size}\n`.repeat(1 + random(3000))
    texts.add(text)
    return text
  }
  for (const path of paths) writeFileSync(path, newText('given'))

  let app = await openApplication(hostScript, home, storage)
  await app.store.getState().openPaths(paths)
  const document = (path: string) => app.store.getState().documents.find((each) => each.path === path)!
  const textOf = (path: string) => (document(path).loaded === false ? onDisk(path) : document(path).value)

  /** Texts that an editor has and the store doesn't know yet. */
  const held = new Map<string, { content: string; release: () => void }>()
  const hold = (path: string) => {
    const { id, value } = document(path)
    const { update } = app.store.getState()
    const content = newText('held')
    const change = () => ({ text: value, offset: 0, length: value.length, content })
    const deliver = () => {
      release()
      held.delete(path)
      update(id, content)
    }
    const release = holdEdit(deliver, { documentId: id, change })
    held.set(path, { content, release })
  }

  const saving = new Map<string, number>()
  const save = async (path: string) => {
    saving.set(path, (saving.get(path) ?? 0) + 1)
    await app.store.getState().save(document(path).id)
    saving.set(path, saving.get(path)! - 1)
  }

  /** Texts of other programs that no screen has shown yet: they must stay on the disk until one has. */
  const unseen = new Map<string, string>()
  const changeFromOutside = (path: string) => {
    const text = newText('another program')
    // Of two that write at the same moment, nobody can tell the first.
    const untold = !saving.get(path)
    unseen.delete(path)
    switch (random(4)) {
      case 0:
        return rmSync(path, { force: true })
      case 1:
        writeFileSync(`${path}~`, text)
        renameSync(`${path}~`, path)
        break
      default:
        writeFileSync(path, text)
    }
    if (untold) unseen.set(path, text)
  }
  const look = () => {
    const { documents, conflicts } = app.store.getState()
    for (const { path, value } of [...documents, ...conflicts]) {
      if (path && unseen.get(path) === value) unseen.delete(path)
    }
  }
  app.store.subscribe(look)

  const checkDisk = () => {
    for (const path of paths) {
      const text = onDisk(path)
      if (text !== null) expect(texts.has(text), `${path} is half-written`).toBe(true)
      if (unseen.has(path)) expect(text === unseen.get(path), `${path} was replaced unseen`).toBe(true)
    }
  }
  const checkConflicts = async () => {
    for (const path of paths) {
      const { id, value, dirty, loaded, hash } = document(path)
      const disk = await readDiskText(path)
      const same = disk.kind === 'text' && String(disk.text) === value
      const based = (disk.kind === 'text' ? disk.hash : null) === hash
      const shown = app.store.getState().conflicts.some((conflict) => conflict.id === id)
      // It waits for its file.
      const away = disk.kind === 'missing' && !dirty
      const isTold = same || shown || away || (based && dirty)
      expect(loaded === false || isTold, `${path} changed in silence`).toBe(true)
    }
  }

  for (let round = 0; round < rounds; round++) {
    for (let step = 0; step < 4; step++) {
      const path = pick(paths)
      const { id } = document(path)
      switch (random(6)) {
        case 0:
          changeFromOutside(path)
          break
        case 1:
          await save(path)
          break
        case 2:
          void save(path)
          break
        default:
          await app.store.getState().select(id)
          flushEdits()
          if (document(path).loaded === false) break
          if (random(2) === 0) hold(path)
          else app.store.getState().update(id, newText('typed'))
      }
      if (random(3) === 0) await pause(random(20))
    }
    checkDisk()

    if (random(12) === 0) {
      await vi.waitFor(checkConflicts, { timeout: 60_000, interval: 50 })
      for (const { id } of app.store.getState().conflicts) app.store.getState().resolve(id, random(2) === 0)
    }
    if (random(5) > 0) continue

    const ending = pick(['quit', 'rest', 'crash'])
    if (ending === 'quit') expect(await app.flush()).toBe(true)
    if (ending === 'rest') await rest()
    const before = new Map(paths.map((path) => [path, { ...document(path), typed: held.get(path)?.content }]))
    await app.kill()
    // What editors still hold has gone with their page.
    for (const { release } of held.values()) release()
    held.clear()
    saving.clear()
    app = await openApplication(hostScript, home, storage)
    app.store.subscribe(look)
    look()
    checkDisk()
    await checkConflicts()
    for (const path of paths) {
      const text = textOf(path)
      if (text !== null) expect(texts.has(text), `${path} came back with a text that nobody wrote`).toBe(true)
      const { dirty, value, typed } = before.get(path)!
      const isEdited = dirty || typed !== undefined
      if (isEdited && ending !== 'crash')
        expect(text === (typed ?? value), `${path} lost its edits`).toBe(true)
    }
  }
  await app.kill()

  function pick<Item>(items: Item[]): Item {
    return items[random(items.length)]!
  }
}, 600_000)
