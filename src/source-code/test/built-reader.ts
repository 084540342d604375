import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { buildSourceReader } from '../../../scripts/build.mjs'
import { builtOnce } from '../../host/test/built-once'

/** The program that reads source code. */
export const builtReader = (): Promise<string> =>
  builtOnce('source-reader', async (folder) => {
    await buildSourceReader(folder)
    symlinkSync(join(import.meta.dirname, '../../../node_modules'), join(folder, 'node_modules'))
  })
