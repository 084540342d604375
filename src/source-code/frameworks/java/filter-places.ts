import type { Argument, TypeCode } from '../../code'
import type { Native, Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  type Module,
  oneOf,
  outside,
  plainTextOf,
  sure,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { isTestFile } from '../../test-files'
import { Marks, methodOf, selfOf } from '../marks'
import { textBehind } from './credentials'
import { putFilter } from './guards'
import { filtersNamed } from './named-filters'
import { filesSaying } from './packages'

// Filters that say themselves before which addresses they stand, or that a module of servlets puts there.

const bases = ['Filter', 'HttpFilter', 'GenericFilterBean', 'OncePerRequestFilter']

function putNamedFilters(tracer: Tracing): void {
  for (const { type, paths, settings } of filtersNamed(tracer)) {
    const { module } = type
    const filter = tracer.call(type, [], module)
    // `init` gets the same value that `putFilter` takes next: an object becomes the `self` of
    // `doFilter`, so fields set by `init` belong to the filter that is judged later.
    start(tracer, filter, type.code, module, settings)
    putFilter({ tracer, module }, filter, paths)
  }
}

/** `@WebFilter(urlPatterns = "/*", initParams = @WebInitParam(name = "open", value = "/login"))` */
export const readWebFilters = once((tracer: Tracing): void => {
  // `putFilter` only appends, so a second run would list the same filters again; `once` prevents
  // that.
  readServletModules(tracer)
  putInJetty(tracer)
  putNamedFilters(tracer)
  // A module may build on several of the bases; the set keeps its filters from being put twice.
  for (const module of new Set(bases.flatMap((base) => tracer.program.building('java', base))))
    for (const type of isTestFile(module.path) ? [] : module.types.values()) {
      const marks = new Marks(tracer, module, type.code)
      const mark = marks.find(type.code, 'WebFilter')
      if (!mark) continue
      const filter = tracer.call({ ...type, is: 'type', module, statics: new Map() }, [], module)
      start(tracer, filter, type.code, module, settingsIn(tracer, module, mark.args))
      putFilter({ tracer, module }, filter, marks.paths(mark, 'value', 'urlPatterns'))
    }
})

/** `class Places extends ServletModule`: a container calls this when it loads the module. */
function readServletModules(tracer: Tracing): void {
  for (const module of tracer.program.building('java', 'ServletModule'))
    for (const { code } of isTestFile(module.path) ? [] : module.types.values()) {
      const method = code.methods.find(({ name }) => name === 'configureServlets')
      // The result is dropped: what counts is that `through` is reached on the way.
      if (method) tracer.call(methodOf(method, code, module), [], module)
    }
}

/** `context.addFilter(new FilterHolder(injector.getInstance(SignedIn.class)), "/api/*", …)` of Jetty */
const inJetty =
  /\.addFilter\(\s*(?:new\s+FilterHolder\(\s*)?(?:\w+\.getInstance\(\s*|new\s+)?([A-Z]\w*)\b[^;"]*?,\s*(?:"(\/[^"]*)"|([A-Z]\w*\.)?([A-Z][A-Z\d_]+)(?:\s*\+\s*"([^"]*)")?)\s*,/g

function putInJetty(tracer: Tracing): void {
  const { program } = tracer
  for (const path of filesSaying(tracer, /\bServletContextHandler\b/)) {
    const module = program.module(path)
    const text = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    for (const [, name, said, owner = '', constant = '', more = ''] of module ? text.matchAll(inJetty) : []) {
      const start = said ?? textBehind(tracer, module!, owner + constant, text)
      const pattern = start && start + more
      const types = program.defining('java', name!).flatMap((one) => one.types.get(name!) ?? [])
      // A constant whose text isn't found leaves no pattern, and then the filter isn't put
      // anywhere.
      for (const type of pattern === undefined ? [] : types)
        putFilter({ tracer, module: type.module }, selfOf(type.code, type.module), [pattern!])
    }
  }
}

/** `initParams = @WebInitParam(name = "open", value = "/login")` */
function settingsIn(tracer: Tracing, module: Module, args: readonly Argument[]): ReadonlyMap<string, string> {
  const said = args.find(({ name }) => name === 'initParams')?.value
  if (!said) return new Map()
  // One parameter may stand without a list around it. Of two with the same name, the later one
  // wins.
  return new Map(
    (said.is === 'list' ? said.items : [said]).flatMap((one): [string, string][] => {
      if (one.is !== 'call') return []
      const [name, value] = ['name', 'value'].map((word) => {
        const arg = one.args.find((some) => some.name === word)
        return arg && plainTextOf(tracer.evaluate(arg.value, module.scope))
      })
      return name !== undefined && value !== undefined ? [[name, value]] : []
    }),
  )
}

/** Runs `init` of a filter, whose parameters may say which requests it lets pass. */
function start(
  tracer: Tracing,
  filter: Value,
  { methods }: TypeCode,
  module: Module,
  settings: ReadonlyMap<string, string>,
): void {
  // Only an `init` that the class itself declares counts, not an inherited one.
  if (settings.size === 0 || !methods.some(({ name }) => name === 'init')) return
  tracer.call(tracer.member(filter, 'init', module), [outside('FilterConfig', { data: settings })], module)
}

/** `filter("/api/*").through(SignedIn.class)` */
const through: Native = (call) => {
  const one = oneOf(call.self)
  // The native answers to `through` on any receiver, so it first checks that this one came from
  // `filter(…)`.
  const patterns = one.is === 'outside' && /\bfilter\(\)$/.test(one.path) ? (one.args ?? []) : []
  const paths = patterns
    .flatMap((arg) => (arg.is === 'list' ? arg.items : [arg]))
    .flatMap((arg) => textOf(arg) ?? [])
  // Without a readable pattern nothing is put, since `interceptedAt` takes an empty list to mean
  // all addresses.
  if (paths.length > 0) putFilter(call, call.args[0], paths)
  return unknown
}

export const javaFilterPlaces: Record<string, Native> = {
  'any.through': through,
  'FilterConfig.getInitParameter': ({ self, args }) => {
    const one = oneOf(self)
    // Only those that stand in a mark are known.
    const settings = one.is === 'outside' ? (one.data as ReadonlyMap<string, string> | undefined) : undefined
    const said = settings?.get(textOf(args[0]) ?? '')
    // With `open` set to `/login`, asking for `open` gives that text; a name that isn't in the map
    // gives `unknown`, not null.
    return said === undefined ? unknown : sure(said)
  },
}
