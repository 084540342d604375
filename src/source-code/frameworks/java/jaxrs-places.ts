import type { TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { hole, type Module, plainTextOf } from '../../program/values'
import { joinPaths } from '../routes'
import { addressChanges, noteFilters } from './filters'
import { noteFeature } from './jaxrs-sign-in'
import { goTogether, moduleAround, startsItself } from './modules'
import { contextPath, nearestOf, servletsOf } from './servlets'
import { settingNamed, withSettings } from './settings'

// Below which path a program of JAX-RS puts its resources: by an annotation, a setting, or where it starts its servlet.

interface Place {
  /** The file that says it: programs beside it may have another one. */
  file: string
  start: string
  /** What the code that says it names: its resources, or the packages that they are in. */
  names?: ReadonlySet<string>
}

const saidOf = once((): Place[] => [])

/** `classes.addAll(Resources.ofStaff())`: another class lists them. */
const listedElsewhere = ({ program }: Tracing, source: string): string[] =>
  [...source.matchAll(/\b([A-Z]\w*)\.(\w+)\(\)/g)].flatMap(([, owner, name]) =>
    program
      .defining('java', owner!)
      .flatMap(({ path, types }) =>
        (types.get(owner!)?.code.methods ?? [])
          .filter((one) => one.name === name)
          .map(({ line, lastLine }) => program.excerpt(path, line, lastLine)),
      ),
  )

/** @param type the class that lists the resources, if any */
export function notePlace(tracer: Tracing, { path }: Module, start: string, type?: TypeCode): void {
  const own = type ? tracer.program.excerpt(path, type.line, type.lastLine) : ''
  const source = [own, ...listedElsewhere(tracer, own)].join('\n')
  const names = [...source.matchAll(/\b(\w+)\.class\b|"([\w.]+)"/g)].map(([, one, other]) => one ?? other!)
  saidOf(tracer).push({ file: path, start: start.replace(/\/?\*$/, ''), names: new Set(names) })
}

/** `server: { applicationContextPath: /shop, rootPath: "${ROOT:-/api/*}" }`, in a file of any name */
function dropwizardPlace(file: string, text: string): Place[] {
  if (!/\.ya?ml$/.test(file) || !/^server:/m.test(text)) return []
  const said = ['applicationContextPath', 'rootPath'].map((name) =>
    new RegExp(`^\\s+${name}:\\s*['"]?(?:\\$\\{\\w+:-)?(/[\\w/-]*)`, 'm').exec(text)?.[1]?.replace(/\/$/, ''),
  )
  return said.some(Boolean) ? [{ file, start: said.filter(Boolean).join('') }] : []
}

/** `new ServletContainer(config)` is put somewhere: `context.addServlet(servlet, "/api/*")`. */
function servletPlace({ program }: Tracing, { path: file }: Module): Place[] {
  const source = program.excerpt(file, 1, Number.POSITIVE_INFINITY)
  // `context.addServlet(HttpServletDispatcher.class, "/api/*")`
  const [, mapped] =
    /\b(?:HttpServlet(?:30)?Dispatcher|ServletContainer)\.class\s*,\s*"(\/[\w/-]*)\/\*"/.exec(source) ?? []
  if (mapped !== undefined) return [{ file, start: mapped }]
  const at = source.search(/\bnew\s+(?:[\w.]+\.)?ServletContainer\(/)
  if (at < 0) return []
  const [, name] = /(\w+)\s*=\s*(?:new\s+\w+\(\s*)?$/.exec(source.slice(0, at)) ?? []
  const added = name && new RegExp(`\\(\\s*${name}\\s*,\\s*("[^"]*"|\\w+)\\s*\\)`).exec(source)?.[1]
  const constant = added && new RegExp(`\\b${added}\\s*=\\s*("[^"]*")`).exec(source)?.[1]
  const [, start] = /"(\/[\w/-]*)\/\*"/.exec(constant ?? added ?? source.slice(at, at + 300)) ?? []
  return start === undefined ? [] : [{ file, start }]
}

/** A server that the program puts together itself, and whose place it hands around. */
const placesServer = ({ program }: Tracing, modules: readonly Module[]): boolean =>
  modules.some(({ path }) => {
    const source = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    return (
      /\b(?:HttpServlet30?Dispatcher|ResteasyDeployment|ServletContainer)\b/.test(source) &&
      /\.setContextPath\(\s*(?!")/.test(source)
    )
  })

/** A class of the program that puts its resources together anew decides where they stand: below the only path that it names. */
function placeMovedTo(tracer: Tracing): string | undefined {
  const { program } = tracer
  const sourceOf = ({ path }: Module) => program.excerpt(path, 1, Number.POSITIVE_INFINITY)
  const mover = program
    .building('java', 'ModelProcessor')
    .find((module) => /\bResource\.builder\(/.test(sourceOf(module)))
  if (!mover) return undefined
  const constants = [...sourceOf(mover).matchAll(/\b([A-Z]\w*)\.([A-Z][A-Z\d_]+)\b/g)]
  const paths = constants.flatMap(([, owner, name]) => {
    const type = tracer.names.find(mover, owner!, 'type')
    const path = type && plainTextOf(tracer.member(type, name!, mover))
    return /^\/?([\w-]+(?:\/[\w-]+)*)\/?$/.exec(path ?? '')?.[1] ?? []
  })
  const [only, ...others] = new Set(paths)
  return `/${only && others.length === 0 ? only : hole('basePath')}`
}

/**
 * Where a filter takes a part out of addresses, what describes the program to its callers says which one they write:
 * `servers: [{ url: /api/{tenant}/ }]`.
 */
function pathForCallers(tracer: Tracing): string | undefined {
  if (addressChanges(tracer).length === 0) return undefined
  const said = serverUrls(tracer)
  return new Set(said).size === 1 ? said[0] : undefined
}

const serverUrls = ({ program }: Tracing): string[] =>
  [...program.settings.values()].flatMap((text) =>
    /^openapi:/im.test(text) ? (serverUrl.exec(text)?.[1] ?? []) : [],
  )
const serverUrl = /^[ \t]*servers:\s*-\s*url:\s*['"]?(?:https?:\/\/[^\s/]+)?(\/[\w/{}-]*[\w}])\/?['"]?\s*$/m

const settingsOfPath = [
  'quarkus.rest.path',
  'quarkus.resteasy-reactive.path',
  'quarkus.resteasy.path',
  'spring.jersey.application-path',
  'cxf.path',
]

const isOfResources =
  /ServletContainer|GuiceContainer|Everrest|HttpServletDispatcher|HttpServlet30Dispatcher|jersey|resteasy|jaxrs|CXF\w*Servlet|ws\.rs\.core\.Application/i

/** Whether a servlet for resources stands at just this path. */
export const hasServletAt = (tracer: Tracing, start: string): boolean =>
  start !== '' && servletsOf(tracer, isOfResources).some((one) => one.start === start)

/** What stands before the resources of each file. */
export function rootPaths(
  tracer: Tracing,
  modules: readonly Module[],
): (module: Module, below?: string) => string {
  const { program } = tracer
  for (const { path } of modules) {
    const source = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    noteFilters(tracer, source)
    noteFeature(tracer, path, source)
  }
  const moved = placeMovedTo(tracer)
  if (moved) return () => moved
  const servlets = servletsOf(tracer, isOfResources)
  // `@ApplicationPath("/")` says nothing where the settings put its servlet somewhere.
  const isMapped = (file: string) =>
    servlets.some((one) => one.start && moduleAround(program, one.file) === moduleAround(program, file))
  const said = saidOf(tracer).filter(({ start, file }) => /[^/]/.test(start) || !isMapped(file))
  const listing = (module: Module) =>
    said.find(
      ({ names }) =>
        names?.has(module.code.space) || [...module.types.keys()].some((name) => names?.has(name)),
    )
  // What is handed on to a server of the program's own is said where that is done.
  const written = modules.flatMap((module) => servletPlace(tracer, module))
  const places = [
    ...said,
    ...[...program.settings].flatMap(([file, text]) => dropwizardPlace(file, text)),
    ...written,
    ...servlets.filter(({ start }) => !written.some((one) => one.start === start)),
  ]
  const setting = (names: readonly string[], { path }: Module) =>
    names.map((name) => settingNamed(program, name, path)).find((one) => one !== undefined)
  const forCallers = pathForCallers(tracer)
  const urls = servlets.length > 1 ? serverUrls(tracer) : []
  const isPlaced = places.length === 0 && placesServer(tracer, modules)
  // A program that starts by itself has nothing of its neighbours.
  const startFor = nearestOf(
    places,
    modules,
    (file, path) => !startsItself(program, moduleAround(program, path)) || goTogether(program, file, path),
  )
  return (module, below) => {
    // Several servlets may answer for all: people are told one of them.
    const told = below && servlets.find(({ start }) => urls.some((one) => one.endsWith(start + below)))
    const start = told
      ? told.start
      : (listing(module)?.start ?? startFor(module) ?? setting(settingsOfPath, module))
    const context = contextPath(tracer, module)
    if (start === undefined && !context && isPlaced) return `/${hole('basePath')}`
    const whole = joinPaths(
      withSettings(program, context ?? '', module.path),
      withSettings(program, start ?? '', module.path),
    )
    return forCallers?.startsWith(`${whole}/`) ? forCallers : whole
  }
}
