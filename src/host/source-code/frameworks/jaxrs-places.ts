import type { TypeCode } from '../code'
import type { Tracing } from '../program/natives'
import { hole, type Module } from '../program/values'
import { noteFilters } from './java-filters'
import { contextPath, nearestOf, servletsOf } from './java-servlets'
import { settingNamed, withSettings } from './java-settings'
import { joinPaths } from './routes'

// Below which path a program of JAX-RS puts its resources: by an annotation, a setting, or where it starts its servlet.

interface Place {
  /** The file that says it: programs beside it may have another one. */
  file: string
  start: string
  /** What the code that says it names: its resources, or the packages that they are in. */
  names?: ReadonlySet<string>
}

const saidOf = ({ found }: Tracing): Place[] => {
  const known = (found.get('jaxrs places') as Place[] | undefined) ?? []
  found.set('jaxrs places', known)
  return known
}

/** @param type the class that lists the resources, if any */
export function notePlace(tracer: Tracing, { path }: Module, start: string, type?: TypeCode): void {
  const source = type ? tracer.program.excerpt(path, type.line, type.lastLine) : ''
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

/** A server that the program puts together itself, and whose place it hands around. */
const placesServer = ({ program }: Tracing, modules: readonly Module[]): boolean =>
  modules.some(({ path }) => {
    const source = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    return (
      /\b(?:HttpServlet30?Dispatcher|ResteasyDeployment|ServletContainer)\b/.test(source) &&
      /\.setContextPath\(\s*(?!")/.test(source)
    )
  })

/** A class of the program that puts its resources together anew decides where they stand. */
const movesResources = ({ program }: Tracing): boolean =>
  program
    .building('java', 'ModelProcessor')
    .some(({ path }) => /\bResource\.builder\(/.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY)))

const settingsOfPath = [
  'quarkus.rest.path',
  'quarkus.resteasy-reactive.path',
  'quarkus.resteasy.path',
  'spring.jersey.application-path',
]

const isOfResources =
  /ServletContainer|HttpServletDispatcher|HttpServlet30Dispatcher|jersey|resteasy|jaxrs|CXF\w*Servlet|ws\.rs\.core\.Application/i

/** What stands before the resources of each file. */
export function rootPaths(tracer: Tracing, modules: readonly Module[]): (module: Module) => string {
  const { program } = tracer
  for (const { path } of modules) noteFilters(tracer, program.excerpt(path, 1, Number.POSITIVE_INFINITY))
  if (movesResources(tracer)) return () => `/${hole('basePath')}`
  const said = saidOf(tracer)
  const listing = (module: Module) =>
    said.find(
      ({ names }) =>
        names?.has(module.code.space) || [...module.types.keys()].some((name) => names?.has(name)),
    )
  const places = [
    ...said,
    ...[...program.settings].flatMap(([file, text]) => dropwizardPlace(file, text)),
    ...servletsOf(tracer, isOfResources),
  ]
  const setting = (names: readonly string[], { path }: Module) =>
    names.map((name) => settingNamed(program, name, path)).find((one) => one !== undefined)
  const isPlaced = places.length === 0 && placesServer(tracer, modules)
  const startFor = nearestOf(places, modules)
  return (module) => {
    const start = listing(module)?.start ?? startFor(module) ?? setting(settingsOfPath, module)
    const context = contextPath(tracer, module)
    if (start === undefined && !context && isPlaced) return `/${hole('basePath')}`
    return joinPaths(
      withSettings(program, context ?? '', module.path),
      withSettings(program, start ?? '', module.path),
    )
  }
}
