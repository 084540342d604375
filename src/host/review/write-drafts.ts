import { mkdir, open, rm } from 'node:fs/promises'
import { isBuiltin } from 'node:module'
import { dirname, join } from 'node:path'
import { recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import type { TestDraft } from '../../review/model/records'
import { isThere, readIfThere } from '../read-if-there'
import { isTestFile } from './file-text'
import { ownPath } from './own-path'

/** Creates the files, all of them or none. What is there already stays as it is. */
export async function writeDrafts(root: string, drafts: readonly TestDraft[]): Promise<void> {
  const files = await Promise.all(
    drafts.map(async ({ path, content }) => ({ path, file: await ownPath(root, path), content })),
  )
  for (const { path, file } of files) {
    if (await isThere(file)) throw new Error(`${path} exists already. Nothing was written.`)
  }
  const made: string[] = []
  try {
    for (const { file, content } of files) {
      const folder = await mkdir(dirname(file), { recursive: true })
      if (folder) made.push(folder)
      const opened = await open(file, 'wx')
      made.push(file)
      await opened.writeFile(content).finally(() => opened.close())
    }
  } catch (error) {
    for (const path of made) await rm(path, { recursive: true, force: true })
    throw error
  }
}

/** A model may have been talked into writing what a tool starts by itself: tests run when somebody wants them. */
export function checkPlace(path: string): void {
  if (isTestFile(path) && !/(?:^|\/)\./.test(path)) return
  throw new Error(`${path} is no place for a test. Nothing was written.`)
}

/** Whether the drafts use packages that the project does not have. */
export async function needPackages(root: string, drafts: readonly TestDraft[]): Promise<boolean> {
  const scripts = drafts.filter(({ path }) => /\.[cm]?[jt]sx?$/.test(path))
  const manifest = recordOf(tryJson((await readIfThere(join(root, 'package.json'))) ?? ''))
  const declared = { ...recordOf(manifest.dependencies), ...recordOf(manifest.devDependencies) }
  const names = new Set(
    scripts.flatMap(({ content }) =>
      Array.from(
        content.matchAll(/(?:\bfrom|\bimport|\brequire\()\s*(['"])((?:@[\w.-]+\/)?[\w-][\w.-]*)[^'"\n]*\1/g),
        ([, , name]) => name!,
      ),
    ),
  )
  for (const name of names) {
    if (isBuiltin(name) || /^(?:node|bun|deno)$/.test(name)) continue
    if (!(name in declared) || !(await isThere(join(root, 'node_modules', name)))) return true
  }
  return false
}
