import { lstat, readdir, readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import ignore, { type Ignore } from 'ignore'
import { groupBy } from '../openapi/import/group-by'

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

/** People may call a package of their own so: what tools make there is written in other languages. */
const mayBeOwn = new Set(['build', 'out', 'target', 'coverage'])
const isWrittenByPeople = /\.(?:go|rs|tsx?)$(?<!\.d\.ts)/

/** These are made beside a project of .NET; elsewhere people keep their programs there. */
const built = new Set(['bin', 'obj'])

/** No person writes a source file of that size. */
export const largestFile = 1_500_000

export interface ProjectFiles {
  /** Relative to the root, with slashes, in the order of their names. */
  paths: string[]
  /** Left out for their size. */
  tooLarge: string[]
  /** There are more than it may be: this one and others are left out, of the largest folders first. */
  leftOut?: string
  /** The others that `beside` takes, up to the limit of `paths`; the rest is dropped silently. */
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
  const all: string[] = []
  const others: string[] = []
  // What git keeps is the project's own, though a rule of later days would leave it out.
  const kept = await readFile(join(root, '.git/index')).catch(() => undefined)
  const visit = async (folder: string, known: { at: string; ignore: Ignore }[]): Promise<void> => {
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
    const rules = own ? [...known, { at: folder, ignore: ignore({ ignorecase: false }).add(own) }] : known
    const ignored = (path: string) =>
      rules.some(({ at, ignore }) => ignore.ignores(path.slice(at.length))) && !kept?.includes(path)
    const isBuilt = entries.some(({ name }) => /\.(?:cs|fs|vb)proj$/.test(name))
    entries.sort((a, b) => (a.name < b.name ? -1 : 1))
    for (const entry of entries) {
      if (all.length > most * mostTimes) return
      const path = `${folder}${entry.name}`
      if (entry.isDirectory()) {
        // What stands there is answered like everything else.
        const isHidden = entry.name.startsWith('.') && entry.name !== '.well-known'
        const isForeign =
          foreign.has(entry.name) && !isOfPackages.test(folder) && !(await isOwnPackage(join(root, path)))
        const skip = isHidden || isForeign || (isBuilt && built.has(entry.name))
        if (!skip && !ignored(`${path}/`)) await visit(`${path}/`, rules)
      } else if (entry.isFile() && !wanted(path)) {
        if (others.length < most && beside(path) && !ignored(path)) others.push(path)
      } else if (entry.isFile() && !ignored(path)) all.push(path)
    }
  }
  await visit('', [])
  const chosen = new Set(fairShare(all, most))
  const found: ProjectFiles = { paths: [], tooLarge: [], beside: others }
  for (const path of all) {
    if (!chosen.has(path)) {
      found.leftOut ??= path
      continue
    }
    const size = await lstat(join(root, path)).then(
      (about) => about.size,
      () => undefined, // gone since the folder was listed
    )
    if (size !== undefined) found[size > largestFile ? 'tooLarge' : 'paths'].push(path)
  }
  return found
}

async function isOwnPackage(folder: string): Promise<boolean> {
  if (!mayBeOwn.has(basename(folder))) return false
  const names = await readdir(folder).catch(() => [])
  return names.some((name) => isWrittenByPeople.test(name))
}

/** A folder with so many times more files than may be read is taken for no project. */
const mostTimes = 20

/** As many paths as there may be, of each folder as many as of its neighbours: a large one must not hide the others. */
function fairShare(paths: readonly string[], most: number, start = 0): readonly string[] {
  if (paths.length <= most) return paths
  const ends = (path: string) => path.indexOf('/', start)
  const folders = groupBy(paths, (path) => path.slice(start, Math.max(start, ends(path))))
  const own = folders.get('') ?? []
  if (own.length === paths.length) return paths.slice(0, most)
  let left = most
  return [...folders]
    .sort(([, one], [, other]) => one.length - other.length)
    .flatMap(([name, inside], at) => {
      const share = Math.floor(left / (folders.size - at))
      const taken = fairShare(inside, share, name ? start + name.length + 1 : start)
      left -= taken.length
      return taken
    })
}
