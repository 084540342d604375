/*
 * Builds the real converter script once into a temporary folder and lets `serveImport` run it in
 * worker threads. One text that cannot finish in time is converted alongside two quick ones.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { beforeAll, expect, test, vi } from 'vitest'
import { buildConverter } from '../../../scripts/build.mjs'
import { hostForTests } from '../test/host-for-tests'
import { serveImport } from './serve-import'

const folder = mkdtempSync(join(tmpdir(), 'converter-'))
beforeAll(async () => {
  await buildConverter(folder)
  // Without this file beside it, Node would not take `main.js` for an ES module by its extension.
  writeFileSync(join(folder, 'package.json'), '{"type":"module"}')
})

/** Asks a host of its own, on the thread that all hosts here share. */
function converter(patienceMs?: number) {
  const { host, ask } = hostForTests()
  serveImport(host, { program: join(folder, 'main.js'), patienceMs })
  return (text: string) => ask('import:convert', { kind: 'curl', text })
}

test('a text that takes for ever ends in a sentence, and nobody else waits for it', async () => {
  const ended = vi.spyOn(Worker.prototype, 'terminate')
  // Not awaited yet: its 1000 ms run while the next two texts, under the default patience, get
  // their answers.
  const endless = converter(1000)(`curl a.example/${'{a}'.repeat(100_000)}`)
  const convert = converter()
  expect(await convert('curl a.example/pets')).toMatchObject({ success: true, requestCount: 1 })
  expect(await convert('echo')).toEqual({ success: false, error: 'No curl command with a URL was found.' })
  expect(await endless).toEqual({ success: false, error: 'The source takes too long to convert.' })
  // One thread per text, two finished and one out of time; each is terminated before its answer
  // goes out.
  expect(ended, 'none works on for nobody').toHaveBeenCalledTimes(3)
})
