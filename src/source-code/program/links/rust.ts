import type { Program } from '../program'
import type { Module } from '../values'
import { cratesIn } from './crates'
import { folderOf, within } from './paths'

/** The module that a path such as `crate::routes::users` names, seen from another one. */
export function rustModule(program: Program, path: string, from: Module, depth = 0): Module | undefined {
  const [first = '', ...rest] = path.split('::')
  let module: Module | undefined
  if (first === 'crate') module = crateOf(program, from)
  else if (first === 'self' || first === '') module = from
  else if (first === 'super') module = from.parent ?? parentOf(program, from.path)
  // Another crate of the same workspace, or one of the names here.
  else {
    const crate = otherCrate(program, first)
    module = crate && !declares(program, from, first) ? crate : childOf(program, from, first)
  }
  for (const name of rest) {
    if (!module) return undefined
    module =
      name === 'super'
        ? (module.parent ?? parentOf(program, module.path))
        : (childOf(program, module, name) ?? broughtIn(program, module, name, depth))
  }
  return module
}

/** `pub use shop_types as views;` gives a module another place. */
function broughtIn(program: Program, module: Module, name: string, depth: number): Module | undefined {
  const by = module.code.imports.find(({ local }) => local === name)
  if (!by || depth > mostPlaces) return undefined
  const path = by.imported === '*' ? [by.from] : [by.from, by.imported]
  return rustModule(program, path.filter(Boolean).join('::'), module, depth + 1)
}
const mostPlaces = 5

/** `main.rs` of a crate `shop` may stand beside a folder `shop` that belongs to `lib.rs`. */
const declares = (program: Program, { path, inner }: Module, name: string) =>
  inner.has(name) || names(program, path, name)

const named = new WeakMap<Program, Map<string, ReadonlySet<string>>>()

function names(program: Program, path: string, name: string): boolean {
  const files = named.get(program) ?? new Map<string, ReadonlySet<string>>()
  named.set(program, files)
  const text = files.has(path) ? '' : program.excerpt(path, 1, Number.MAX_SAFE_INTEGER)
  const all = files.get(path) ?? new Set(Array.from(text.matchAll(/\bmod (\w+)\s*[;{]/g), ([, one]) => one!))
  files.set(path, all)
  return all.has(name)
}

/** Where a crate begins; `api/main.rs` is a module like others where `api.rs` says `mod main;`. */
function isRoot(program: Program, path: string): boolean {
  const name = /(?:^|\/)(main|lib)\.rs$/.exec(path)?.[1]
  if (!name) return false
  const folder = folderOf(path)
  const around = [`${folder}.rs`, within(folder, 'mod.rs')].filter((one) => program.has(one))
  return !around.some((one) => names(program, one, name))
}

function childOf(program: Program, module: Module, name: string): Module | undefined {
  const inner = module.inner.get(name)
  if (inner) return inner
  const folder = homeOf(program, module)
  return program.module(within(folder, `${name}.rs`)) ?? program.module(within(folder, `${name}/mod.rs`))
}

/** Where the modules stand that one declares: `mod pages { mod shop; }` means `pages/shop.rs`. */
function homeOf(program: Program, module: Module): string {
  const { path, parent } = module
  const [name] = [...(parent?.inner ?? [])].find(([, inner]) => inner === module) ?? []
  if (parent && name) return within(homeOf(program, parent), name)
  const isFolders = /(?:^|\/)mod\.rs$/.test(path) || isRoot(program, path)
  return isFolders ? folderOf(path) : path.replace(/\.rs$/, '')
}

/** The module that a file says is one of its own: `mod users;` */
export const declaredModule = (program: Program, module: Module, name: string): Module | undefined =>
  declares(program, module, name) ? childOf(program, module, name) : undefined

function parentOf(program: Program, path: string): Module | undefined {
  const folder = /(?:^|\/)mod\.rs$/.test(path) ? folderOf(folderOf(path)) : folderOf(path)
  const own = ['mod.rs', 'lib.rs', 'main.rs'].map((name) => within(folder, name))
  const isParent = (one: string) => one.endsWith('mod.rs') || one === `${folder}.rs` || isRoot(program, one)
  return [...own, `${folder}.rs`]
    .filter((one) => one !== path && program.has(one) && isParent(one))
    .map((one) => program.module(one))[0]
}

function crateOf(program: Program, from: Module): Module | undefined {
  const said = new Set([...cratesIn(program.settings).values()].map(({ root }) => root))
  for (let folder = folderOf(from.path); ; folder = folderOf(folder)) {
    // Its own file first: a crate may have both a program and a library.
    const roots = [from.path, ...['main.rs', 'lib.rs', 'mod.rs'].map((name) => within(folder, name))]
    const found = roots.filter((path) => program.has(path) && (said.has(path) || isRoot(program, path)))
    // A program beside a library has only the modules that it declares itself.
    const [first = ''] = from.path.slice(folder ? folder.length + 1 : 0).split(/\/|\.rs$/)
    const root = found.find((path) => path === from.path || names(program, path, first)) ?? found[0]
    if (root) return program.module(root)
    if (!folder) return undefined
  }
}

export function otherCrate(program: Program, name: string): Module | undefined {
  const crate = [...cratesIn(program.settings).values()].find((one) => one.name === name)
  return crate && program.module(crate.root)
}
