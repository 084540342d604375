import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll } from 'vitest'
import { buildEngine } from '../../../../scripts/build.mjs'
import { RequestEngine } from '../request-engine'

// One folder for each run of the tests: the first file that needs the program builds it.
const folder = join(tmpdir(), 'request-engine')
const program = join(folder, 'main.js')
const isReady = join(folder, 'ready')

async function buildOnce(): Promise<void> {
  try {
    mkdirSync(folder)
  } catch {
    while (!existsSync(isReady)) await new Promise((done) => setTimeout(done, 100))
    return
  }
  await buildEngine(folder)
  writeFileSync(join(folder, 'package.json'), '{"type":"module"}')
  writeFileSync(isReady, '')
}

/** The true engine, built from the sources as they are; one for all tests of a file. */
export function useEngine(): RequestEngine {
  const engine = new RequestEngine(program)
  beforeAll(buildOnce, 120_000)
  afterAll(() => engine.end())
  return engine
}
