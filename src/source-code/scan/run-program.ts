import type { FrameworkId } from '../../codescan/model/frameworks'
import type { Framework } from '../frameworks/framework'
import { frameworks } from '../frameworks/frameworks'
import { followHanded } from '../frameworks/handed-routers'
import { Routers } from '../frameworks/routes'
import { type LanguageId, languageOf } from '../languages/languages'
import { folderOf } from '../program/links/paths'
import type { Program } from '../program/program'
import type { Tracer } from '../program/tracer'
import type { Module } from '../program/values'
import type { Leading } from './starts'
import type { Unresolved } from './unresolved'

/** What may be spent on beginnings that add no routes: a project may have a hundred examples, each a program. */
const mostInVain = 5_000_000
/** The same of those that do, and the steps that are left to the others then. */
const [mostToStart, fewSteps] = [20_000_000, 5000]
/** Beside a program that adds routes, scripts begin that only prepare its data: each use of a framework earns more. */
const mostBeside = 200_000
/** Files that are beside a program, and not a part of it. */
export const isAside =
  /(?:^|\/)(?:examples?|samples?|demos?|docs?|tests?|e2e|hack|tools?|scripts?|sdks?|bench\w*|load-?tests?)\//i

/** What of a program is in one language. */
export interface Part {
  program: Program
  language: LanguageId
  /** The files that use each framework. */
  users: ReadonlyMap<FrameworkId, readonly string[]>
  leading: Leading
  /** Files that may get a router from elsewhere. */
  handed: readonly string[]
}

/** A framework, and the files that use it. */
export interface Used {
  framework: Framework
  modules: readonly Module[]
}

/** Follows a program as it starts, until its frameworks know all routes. */
export function runProgram(
  tracer: Tracer,
  part: Part,
  unresolved: Unresolved,
): { used: readonly Used[]; modules: ReadonlySet<Module> } {
  const { program, language, users, leading } = part
  const modulesOf = (paths: Iterable<string>) => [...paths].flatMap((path) => program.module(path) ?? [])
  const own = new Set([...users.values()].flat())
  const inOrder = [...(leading.all ?? [])].filter((path) => own.has(path))
  const modules = new Set(modulesOf([...inOrder, ...own]))
  // The files where a program starts may call functions of all the others.
  const all = new Set([...modulesOf(leading.starts), ...modules])
  // In Go all files of a folder are one.
  const folders = new Set(language === 'go' ? [...(leading.all ?? [])].map(folderOf) : [])
  const matters = ({ path }: Module) => leading.all?.has(path) !== false || folders.has(folderOf(path))
  const above = new Set(modulesOf(leading.all ?? []))
  for (const module of above) tracer.limited(20_000, () => tracer.prepare(module), matters)
  for (const id of users.keys()) {
    const follow = () => unresolved.alone({ file: '' }, () => frameworks[id].prepare?.(tracer))
    tracer.limited(2_000_000, follow, matters)
  }
  startAll(tracer, [...all], matters)
  tracer.limited(0, () => tracer.startCommands(2_000_000), matters)
  const used = [...users].map(([id, paths]) => ({ framework: frameworks[id], modules: modulesOf(paths) }))
  for (const { framework, modules } of used) {
    for (const module of modules)
      unresolved.alone({ file: module.path }, () => framework.read?.(tracer, module))
  }
  const routers = Routers.of(tracer)
  tracer.leave(routers.handlers())
  routers.isStarted = true
  startRest(tracer, new Set([...all, ...above]), modules, matters)
  for (const { framework, modules } of used) {
    unresolved.alone({ file: modules[0]?.path ?? '' }, () => framework.readAll?.(tracer, modules))
  }
  followRest(tracer, part, unresolved)
  return { used, modules }
}

function startAll(tracer: Tracer, modules: readonly Module[], matters: (module: Module) => boolean): void {
  const routers = Routers.of(tracer)
  let left = mostInVain
  const first = tracer.spent
  const inOrder = modules.toSorted((one, other) => +isAside.test(one.path) - +isAside.test(other.path))
  for (const module of inOrder) {
    const [before, spent] = [routers.places, tracer.spent]
    const alone = before > 0 ? mostBeside : 2_000_000
    const most = spent - first > mostToStart ? fewSteps : Math.min(alone, Math.max(100_000, left))
    tracer.limited(most, () => tracer.start(module), matters)
    // A project may have a hundred scripts that all put the same program together.
    if (routers.places === before) left -= tracer.spent - spent
  }
}

/** Follows functions that nothing has called so far, first in the files that import the others. */
function startRest(
  tracer: Tracer,
  modules: ReadonlySet<Module>,
  using: ReadonlySet<Module>,
  matters: (module: Module) => boolean,
): void {
  const routers = Routers.of(tracer)
  let left = mostInVain
  const { spent } = tracer
  for (const module of modules) {
    const isLate = left <= 0 || tracer.spent - spent > mostToStart
    const steps = isLate ? 500 : using.has(module) ? 20_000 : 2000
    const { size } = routers
    const taken = tracer.limited(300_000, () => tracer.startRest(module, steps), matters)
    if (routers.size === size) left -= taken
  }
}

/** Follows functions that take a router, in files that have added no routes so far. */
function followRest(
  tracer: Tracer,
  { program, language, users, handed }: Part,
  unresolved: Unresolved,
): void {
  const adding = Routers.of(tracer).modules
  for (const path of handed) {
    const module = languageOf(path)!.id === language ? program.module(path) : undefined
    if (!module || adding.has(module) || isAside.test(path)) continue
    unresolved.alone({ file: path }, () => followHanded(tracer, module, [...users.keys()]))
  }
}
