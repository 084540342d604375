/*
 * Gives a test file one request engine that runs from a build in the temporary folder, made before
 * its tests and ended after them.
 */
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll } from 'vitest'
import { buildEngine } from '../../../../scripts/build.mjs'
import { builtOnce } from '../../test/built-once'
import { RequestEngine } from '../request-engine'

const name = 'request-engine'

export const builtEngine = join(tmpdir(), name)

/** The true engine; one for all tests of a file. */
export function useEngine(): RequestEngine {
  // Gets only the path here; the build waits for `beforeAll`.
  const engine = new RequestEngine(join(builtEngine, 'main.js'))
  beforeAll(async () => void (await builtOnce(name, buildEngine)))
  afterAll(() => engine.end())
  return engine
}
