import { lstat, readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import ignore, { type Ignore } from 'ignore'

/** Made by tools or by others: nothing in them is the project's own source. */
const foreign = new Set([
  'node_modules',
  'bower_components',
  'vendor',
  'dist',
  'build',
  'out',
  'target',
  'coverage',
  'venv',
  'site-packages',
  '__pycache__',
])

/** In there, folders are packages: `com.shop.build` has sources like any other. */
const isOfPackages = /(?:^|\/)src\/main\/(?:java|kotlin|scala|groovy)\//

/** These are made beside a project of .NET; elsewhere people keep their programs there. */
const built = new Set(['bin', 'obj'])

/** No person writes a source file of that size. */
export const largestFile = 1_500_000

export interface ProjectFiles {
  /** Relative to the root, with slashes, in the order of their names. */
  paths: string[]
  /** Left out for their size. */
  tooLarge: string[]
  /** There are more than it may be: the rest is left out. */
  isCut?: true
  /** The others that `beside` takes; as many as there may be of `paths`, and nobody misses the rest. */
  beside: string[]
}

/**
 * The files of a project that `wanted` takes, without what its `.gitignore` files leave out. Links are not followed:
 * what they lead to stands elsewhere in the project, or outside of it.
 */
export async function projectFiles(
  root: string,
  wanted: (path: string) => boolean,
  most = 50_000,
  beside: (path: string) => boolean = () => false,
): Promise<ProjectFiles> {
  const found: ProjectFiles = { paths: [], tooLarge: [], beside: [] }
  // What git keeps is the project's own, though a rule of later days would leave it out.
  const kept = await readFile(join(root, '.git/index')).catch(() => undefined)
  const visit = async (folder: string, rules: { at: string; ignore: Ignore }[]): Promise<void> => {
    // A folder without the right to read it says nothing about its neighbours; the root has to be readable.
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch((error) => {
      if (folder) return []
      throw error
    })
    // Packages were installed here.
    if (entries.some(({ name }) => name === 'pyvenv.cfg' || name.endsWith('.dist-info'))) return
    const hasOwn = entries.some((entry) => entry.name === '.gitignore' && entry.isFile())
    // One that can't be read leaves out nothing.
    const own = hasOwn ? await readFile(join(root, folder, '.gitignore'), 'utf8').catch(() => '') : ''
    const all = own ? [...rules, { at: folder, ignore: ignore({ ignorecase: false }).add(own) }] : rules
    const ignored = (path: string) =>
      all.some(({ at, ignore }) => ignore.ignores(path.slice(at.length))) && !kept?.includes(path)
    const isBuilt = entries.some(({ name }) => /\.(?:cs|fs|vb)proj$/.test(name))
    entries.sort((a, b) => (a.name < b.name ? -1 : 1))
    for (const entry of entries) {
      if (found.isCut) return
      const path = `${folder}${entry.name}`
      if (entry.isDirectory()) {
        // What stands there is answered like everything else.
        const isHidden = entry.name.startsWith('.') && entry.name !== '.well-known'
        const isForeign = foreign.has(entry.name) && !isOfPackages.test(folder)
        const skip = isHidden || isForeign || (isBuilt && built.has(entry.name))
        if (!skip && !ignored(`${path}/`)) await visit(`${path}/`, all)
      } else if (entry.isFile() && !wanted(path)) {
        if (found.beside.length < most && beside(path) && !ignored(path)) found.beside.push(path)
      } else if (entry.isFile() && !ignored(path)) {
        const size = await lstat(join(root, path)).then(
          (about) => about.size,
          () => undefined, // gone since the folder was listed
        )
        if (size === undefined) continue
        if (size > largestFile) found.tooLarge.push(path)
        else if (found.paths.length < most) found.paths.push(path)
        else found.isCut = true
      }
    }
  }
  await visit('', [])
  return found
}
