import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { buildEngine } from '../../../../scripts/build.mjs'
import { RequestEngine } from '../request-engine'

// One folder for each run of the tests: the first file that needs the program builds it.
const folder = join(tmpdir(), 'request-engine')
const program = join(folder, 'main.js')
const isReady = join(folder, 'ready')

export async function buildEngineOnce(): Promise<void> {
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

/** The true engine, built from the sources as they are. */
export function engineForTests(): RequestEngine {
  const engine = new RequestEngine(program)
  onTestFinished(() => engine.end())
  return engine
}
