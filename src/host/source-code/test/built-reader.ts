import { mkdtempSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildSourceReader } from '../../../../scripts/build.mjs'

/** The program that reads source code, built into a folder of its own. */
export async function builtReader(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'source-reader-'))
  await buildSourceReader(folder)
  writeFileSync(join(folder, 'package.json'), '{"type":"module"}')
  symlinkSync(join(import.meta.dirname, '../../../../node_modules'), join(folder, 'node_modules'))
  return join(folder, 'main.js')
}
