import type { Program } from '../program'
import { folderOf, foldersAbove, joined, within } from './paths'

/** The file of a Python module, named with its dots as an import does. */
export function pythonModule(program: Program, name: string, importer: string): string | undefined {
  const fileOf = (path: string | undefined) =>
    path === undefined
      ? undefined
      : [`${path}.py`, within(path, '__init__.py')].find((one) => program.has(one))
  const [, dots = '', rest = ''] = /^(\.*)(.*)$/.exec(name) ?? []
  const path = rest.replaceAll('.', '/')
  if (dots) {
    const up = '../'.repeat(dots.length - 1)
    const folder = joined(folderOf(importer), up || '.')
    if (folder === undefined) return undefined
    return rest ? fileOf(within(folder, path)) : fileOf(folder)
  }
  // Programs start in a folder that we don't know: the nearest that has such a module is the likeliest.
  const isWellKnown = wellKnown.test(path)
  for (const folder of foldersAbove(importer)) {
    // Beside `shop/web/views.py`, a file or folder called `flask` is `shop.web.flask`.
    if (isWellKnown && program.has(within(folder, '__init__.py'))) continue
    const found = fileOf(within(folder, path)) ?? fileOf(within(folder, `src/${path}`))
    if (found && found !== importer) return found
  }
  const home = packagesOf(program).get(path.split('/')[0]!)
  const own =
    home === undefined ? undefined : (fileOf(within(home, path)) ?? fileOf(within(home, `src/${path}`)))
  if (own) return own
  for (const folder of addedTo(program)) {
    const found = fileOf(within(folder, path))
    if (found && found !== importer) return found
  }
  return fileOf(belowRoot(program, path))
}

/** What Python brings along, and frameworks that nearly every server uses. */
const wellKnown =
  /^(?:flask|django|rest_framework|fastapi|starlette|quart|sanic|aiohttp|tornado|sqlalchemy|pydantic|marshmallow|jwt|redis|celery|requests|logging|json|typing|types|http|email|enum|datetime|functools|inspect|secrets|uuid|abc|re|os|time|calendar|queue|token|platform|signal|socket|statistics|string|struct|copy)(?:\/|$)/

/** Where the whole project is a part of a package, `shop.server.routes` names `routes` in the folder `server`. */
function belowRoot({ folder }: Program, path: string): string | undefined {
  const parts = path.split('/')
  const at = folder ? parts.indexOf(folder) : -1
  return at < 0 ? undefined : parts.slice(at + 1).join('/')
}

const added = new WeakMap<Program, readonly string[]>()

/** Such a place begins at a folder that only the running program knows: the nearest that has it is the likeliest. */
function addedTo(program: Program): readonly string[] {
  const known = added.get(program)
  if (known) return known
  const found = program.lookedIn.flatMap(({ file, place }) => {
    const all = [...foldersAbove(file)].map((folder) => joined(folder, place))
    return all.find((one) => one !== undefined && program.isFolder(one)) ?? []
  })
  const folders = [...new Set(found)]
  added.set(program, folders)
  return folders
}

const homes = new WeakMap<Program, ReadonlyMap<string, string>>()

/** Packages that live in the same repository, by the names under which they are imported. */
function packagesOf(program: Program): ReadonlyMap<string, string> {
  const known = homes.get(program)
  if (known) return known
  const found = rootsOf(program)
  for (const [path, text] of program.settings) {
    if (!path.endsWith('pyproject.toml')) continue
    const name = /^[ \t]*name\s*=\s*["']([\w.-]+)["']/m.exec(text)?.[1]?.replace(/[.-]/g, '_')
    if (name) found.set(name, folderOf(path))
  }
  homes.set(program, found)
  return found
}

/** `packages/shop-common/shop_common/__init__.py`: what stands in no other package is imported by its own name. */
function rootsOf(program: Program): Map<string, string> {
  const found = new Map<string, string>()
  const several = new Set<string>()
  for (const path of program.paths) {
    if (!path.endsWith('/__init__.py')) continue
    const folder = folderOf(path)
    const home = folderOf(folder)
    const name = home ? folder.slice(home.length + 1) : folder
    if (program.has(within(home, '__init__.py'))) continue
    if (found.has(name)) several.add(name)
    found.set(name, home)
  }
  for (const name of several) found.delete(name)
  return found
}
