/*
 * Kills the application again and again amid random writes, and checks after each start that
 * nothing confirmed was lost. `possible` carries the knowledge from round to round: for each key
 * the last value known to be saved, followed by those kept since. After a kill any of these may be
 * found, since an unconfirmed write may or may not have arrived, but nothing older. A confirmation
 * shortens the list, and the next start reduces it to what was found.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { randomSequence } from '../../base/test/random-sequence'
import { granted } from '../../bridge/answers'
import type { Services } from '../../bridge/services'
import { crashingDatabase } from '../test/crashing-database'
import { buildHost, openApplication } from '../test/killable-application'
import { recordKey } from './record-store'

const rounds = 60
const seed = Number(process.env.KORRINDAL_FAULT_SEED ?? 1)
/** A disk of a few megabytes that is to be full most of the time. */
const smallDisk = process.env.KORRINDAL_FAULT_DISK

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))
/** Conversations and variables have homes of their own. */
const otherHomes = ({ chatSessionsApi, environmentStorageApi }: Services) => ({
  conversation: {
    read: async () => granted(await chatSessionsApi.readSession('a')).session ?? undefined,
    write: (value: string) => chatSessionsApi.patch({ upserts: { a: value }, removed: [] }),
  },
  variables: {
    read: async () => granted(await environmentStorageApi.read()).value ?? undefined,
    write: (value: string) => environmentStorageApi.write(value),
  },
})
const kinds = ['quick', 'request', 'auth', 'design', 'edited', 'reviewed', 'decided'] as const

test(`what was said to be saved is there after ${rounds} kills (KORRINDAL_FAULT_SEED=${seed})`, async () => {
  // The built program stays out of the small disk, so that only the data folder runs out of room.
  const program = mkdtempSync(join(tmpdir(), 'korrindal-faults-'))
  const home = mkdtempSync(join(smallDisk ?? tmpdir(), 'korrindal-faults-'))
  onTestFinished(() => {
    for (const folder of [program, home]) rmSync(folder, { recursive: true, force: true })
  })
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const hostScript = await buildHost(program)
  const next = randomSequence(seed)
  const random = (below: number) => Math.floor(next() * below)
  /** By key: the value that was said to be saved, and those that came after it. */
  const possible = new Map<string, unknown[]>()
  let saved = 0
  let refused = 0

  for (let round = 0; round < rounds; round++) {
    // The browser may have lost its own storage, or have none to give.
    const app = await openApplication(
      hostScript,
      home,
      crashingDatabase(async () => pause(random(5))),
    )
    const documents = ['a', 'b', 'c']
    for (const id of documents) await app.records.fill(id)
    const others = Object.entries(otherHomes(app.services))
    const elsewhere = new Map<string, unknown>()
    for (const [name, home] of others) elsewhere.set(name, await home.read())
    // Round and step lead the text, so values from different steps differ even when their random
    // lengths are the same.
    const textOf = (step: number | string) => `${round}.${step} ${'x'.repeat(random(60_000))}`
    // A key without history starts with `undefined`, because finding nothing is right until a
    // first value is confirmed.
    const expected = (key: string, value: unknown) =>
      possible.set(key, [...(possible.get(key) ?? [undefined]), value])
    for (const [key, values] of possible) {
      const found = elsewhere.has(key) ? elsewhere.get(key) : app.records.get(key)
      expect(
        values.some((value) => value === found),
        `${key} lost what was saved`,
      ).toBe(true)
      // What was found is the new ground: of ['A', 'B', 'C'] with 'B' on the disk, only ['B']
      // remains, and 'A' or 'C' turning up later would be a failure.
      possible.set(key, [found])
    }
    // A user makes room, and the next one takes it.
    const ballast = join(home, 'ballast')
    // On a small disk the rounds alternate: one writes the ballast, the next removes it.
    if (existsSync(ballast)) rmSync(ballast)
    else if (smallDisk) {
      try {
        writeFileSync(ballast, 'x'.repeat(random(3_000_000)))
      } catch {
        // Now it is full.
      }
    }

    const steps = 1 + random(25)
    for (let step = 0; step < steps; step++) {
      const key = recordKey(documents[random(3)]!, kinds[random(kinds.length)]!, `${random(6)}`)
      const value = random(6) === 0 ? undefined : textOf(step)
      expected(key, value)
      app.records.keep(key, value)
      if (random(3) === 0) {
        // `written` speaks for the records alone; conversations and variables are confirmed by
        // their own answers below.
        const kept = [...possible].filter(([each]) => !elsewhere.has(each))
        // Remembers where each list ends before waiting. With [undefined, '2.0', '2.4'] the index
        // is 2, and a confirmation cuts the list to ['2.4']; a refusal leaves all three possible.
        const now = new Map(kept.map(([each, values]) => [each, values.length - 1]))
        const isSaved = await app.records.written().then(
          () => true,
          () => false,
        )
        if (isSaved) for (const [each, last] of now) possible.set(each, possible.get(each)!.slice(last))
        if (isSaved) saved++
        else refused++
      }
      for (const [name, home] of random(5) === 0 ? others : []) {
        const text = textOf(step)
        expected(name, text)
        if ((await home.write(text)).success) possible.set(name, [text])
      }
      if (random(4) === 0) await pause(random(40))
    }
    for (const [name, home] of others) {
      const text = textOf('last')
      // Noted before the write starts, since the kill may come before or after it reaches the
      // disk.
      expected(name, text)
      // Nobody answers any more, which a long run hears of before its end.
      home.write(text).catch(() => {})
    }
    void app.records.written().catch(() => {})
    // Between 0 and 14 ms, so that the kill meets the writes at different stages.
    await pause(random(15))
    await app.kill()
  }
  // Without confirmed writes the checks above would prove little, so a run must have more of them
  // than rounds.
  expect(saved).toBeGreaterThan(rounds)
  if (smallDisk) expect(refused).toBeGreaterThan(10)
}, 600_000)
