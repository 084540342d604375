import { groupBy } from '../../openapi/import/group-by'
import { definedAt } from '../frameworks/handler-code'
import { addressChanges } from '../frameworks/java/filters'
import { lostControllers } from '../frameworks/javascript/nest-apps'
import { inheritedOf } from '../frameworks/marks'
import { lostViewSets } from '../frameworks/python/django-urls'
import { type FoundRoute, Routers } from '../frameworks/routes'
import type { LanguageId } from '../languages/languages'
import { withoutTests } from '../languages/rust-tests'
import type { Program } from '../program/program'
import type { Tracer } from '../program/tracer'
import type { Module } from '../program/values'
import { isAside, type Used } from './run-program'
import type { Unresolved } from './unresolved'

// Code that adds routes which the scan did not find.

/** What was searched for routes. */
interface Searched {
  program: Program
  tracer: Tracer
  language: LanguageId
  used: readonly Used[]
  /** All files that use a framework, first those that lead to the others. */
  modules: ReadonlySet<Module>
  /** Files whose routes are known, and left out. */
  leftOut: ReadonlySet<string>
}

export function tellLost(searched: Searched, found: readonly FoundRoute[], unresolved: Unresolved): void {
  const { tracer, language } = searched
  tellLeft(searched, found, unresolved)
  tellCut(searched, found, unresolved)
  unresolved.failOnce(
    [...inheritedOf(tracer)].map(([file, line]) => ({ file, line })),
    'This controller builds on one of a package: what it has from there is missing.',
  )
  unresolved.failOnce(
    [...lostViewSets(tracer)].map(([file, line]) => ({ file, line })),
    'Sets of views are registered here that could not be followed. Their routes are missing.',
  )
  unresolved.failOnce(
    [...lostControllers(tracer)].map(([file, line]) => ({ file, line })),
    'A decorator that could not be followed says where this controller stands. Its routes are missing.',
  )
  unresolved.failOnce(
    Routers.of(tracer).overfull.map(({ module, line }) => ({ file: module.path, line })),
    'Loops add more than a thousand routes here. Only the first ones were read.',
  )
  if (language === 'java')
    unresolved.failOnce(
      addressChanges(tracer),
      'A filter changes addresses here before routes are looked for. Callers may have to write others than these.',
    )
  if (language === 'rust') tellMacros(searched, found, unresolved)
}

/** Reports files that add routes of which none was found, and those whose mount point is not in the code. */
function tellLeft(
  { program, modules, leftOut }: Searched,
  found: readonly FoundRoute[],
  unresolved: Unresolved,
): void {
  const read = new Set(found.flatMap((one) => [one.route.module.path, definedAt(one.route)?.file]))
  // The routes of an interface are found in the types that implement it.
  const isKept = ({ language, types }: Module) =>
    [...types.keys()].some((name) => program.building(language, name).some(({ path }) => read.has(path)))
  const lost = [...modules].flatMap((module) => {
    const { path, language } = module
    if (read.has(path) || leftOut.has(path) || isAside.test(path) || isKept(module)) return []
    const whole = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    const source = (language === 'rust' ? withoutTests(whole) : whole).replace(comments, blank)
    const at = isOfClient.test(source) ? -1 : source.search(addsRoute)
    return at < 0 ? [] : [{ file: path, line: source.slice(0, at).split('\n').length }]
  })
  const adrift = found
    .filter((one) => one.isAdrift)
    .map(({ route }) => ({ file: route.module.path, line: route.line }))
  unresolved.failOnce(lost, 'Routes that are added here could not be followed, and are missing.')
  unresolved.failOnce(
    adrift.filter((one, at) => adrift.findIndex(({ file }) => file === one.file) === at),
    'Nobody in sight says where the routes that are added here stand. Their addresses may lack a beginning.',
  )
}

/** Reports functions that took too long to be followed to their end. */
function tellCut(
  { program, tracer: { left }, used }: Searched,
  found: readonly FoundRoute[],
  unresolved: Unresolved,
): void {
  const running = new Set(used.flatMap(({ framework, modules }) => (framework.isMarked ? [] : modules)))
  const added = groupBy(found, ({ route }) => route.module)
  const cut = left.filter(([{ line, lastLine }, module]) => {
    const isRead = added.get(module)?.some(({ route }) => route.line >= line && route.line <= lastLine)
    if (isRead || !running.has(module) || isAside.test(module.path)) return false
    return quotedPath.test(program.excerpt(module.path, line, lastLine))
  })
  unresolved.failOnce(
    cut.map(([{ line }, { path: file }]) => ({ file, line })),
    'Following the program took too long here. Routes that this function adds may be missing, or lack the beginning of their addresses.',
  )
}

/** A macro of the program's own may make routes of what only it understands. */
function tellMacros(
  { program, modules }: Searched,
  found: readonly FoundRoute[],
  unresolved: Unresolved,
): void {
  const read = new Set(found.map(({ route }) => route.module))
  for (const module of modules) {
    const source = program.excerpt(module.path, 1, Number.POSITIVE_INFINITY)
    const at = source.search(ofMacro)
    if (at < 0 || read.has(module)) continue
    const line = source.slice(0, at).split('\n').length
    unresolved.fail(
      { file: module.path, line },
      'A macro of this program makes routes here. They were not read.',
    )
  }
}

/** `router.get('/users', …)`, `@app.route("/users")`, `[HttpGet]` and their like */
const addsRoute =
  /\b\w*(?:router|routes|app|server|fastify)\.(?:get|post|put|patch|delete)\(\s*['"`]\/|@\w+\.(?:route|get|post|put|patch|delete)\(\s*['"]|@\w*Route\(\s*['"](?:get|post|put|patch|delete)['"],\s*['"]|@(?:Get|Post|Put|Patch|Delete)Mapping\b|\[Http(?:Get|Post|Put|Patch|Delete)\b|\bRoute::(?:get|post|put|patch|delete)\(/i
/** Examples in documentation add nothing. */
const comments = /(?<![\w'"`/])\/\*[\s\S]*?(?:\*\/|(?![\s\S]))|"""[\s\S]*?"""|^[ \t]*(?:\/\/|#(?!\[)|\*).*$/gm
const blank = (text: string) => text.replace(/[^\n]/g, ' ')
const quotedPath = /(?<!(?:starts_?with|replace)\(f?)["'`]\/[\w{:-]/i
/** Clients write the addresses that they call in the same way as routers. */
const isOfClient = /FeignClient|HttpExchange|supertest|axios\.create/

/** `"/users" => get(list)` */
const ofMacro = /"[^"\n]*"\s*=>\s*\[?\s*(?:get|post|put|patch|delete)\(/
