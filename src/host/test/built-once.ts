import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** A program built from the sources as they are: the first file of a run that needs it does so for all. */
export async function builtOnce(name: string, build: (folder: string) => Promise<unknown>): Promise<string> {
  const folder = join(tmpdir(), name)
  const isReady = join(folder, 'ready')
  try {
    mkdirSync(folder)
  } catch {
    while (!existsSync(isReady)) await new Promise((done) => setTimeout(done, 100))
    return join(folder, 'main.js')
  }
  await build(folder)
  writeFileSync(join(folder, 'package.json'), '{"type":"module"}')
  writeFileSync(isReady, '')
  return join(folder, 'main.js')
}
