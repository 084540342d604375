import type { Tracing } from '../program/natives'
import { hole, type Module } from '../program/values'
import { noteFilters } from './java-filters'
import { settingNamed, withSettings } from './java-settings'
import { joinPaths } from './routes'

// Below which path a program of JAX-RS puts its resources: by an annotation, a setting, or where it starts its servlet.

interface Place {
  /** The file that says it: programs beside it may have another one. */
  file: string
  start: string
}

const saidOf = ({ found }: Tracing): Place[] => {
  const known = (found.get('jaxrs places') as Place[] | undefined) ?? []
  found.set('jaxrs places', known)
  return known
}

export const notePlace = (tracer: Tracing, { path }: Module, start: string): void =>
  void saidOf(tracer).push({ file: path, start: start.replace(/\/?\*$/, '') })

/** `<url-pattern>/api/*</url-pattern>` */
function placesInSettings({ settings }: Tracing['program']): Place[] {
  return [...settings].flatMap(([file, text]): Place[] => {
    if (/config\.ya?ml$/.test(file)) return dropwizardPlace(file, text)
    if (!file.endsWith('web.xml') || file.includes('src/test/')) return []
    return [...text.matchAll(/<servlet>[\s\S]*?<\/servlet>/g)].flatMap(([servlet]) => {
      const [, name] = /<servlet-name>\s*([^<]*[^<\s])/.exec(servlet) ?? []
      if (!name || !/ServletContainer|HttpServletDispatcher|jersey|resteasy|jaxrs|CXFServlet/i.test(servlet))
        return []
      const mapped = text
        .split('<servlet-mapping>')
        .slice(1)
        .find((one) => /<servlet-name>\s*([^<]*[^<\s])/.exec(one)?.[1] === name)
      const [, start] = /<url-pattern>\s*([\w/-]*)\/\*/.exec(mapped ?? '') ?? []
      return start === undefined ? [] : [{ file, start }]
    })
  })
}

/** `server: { applicationContextPath: /shop, rootPath: /api/* }` */
function dropwizardPlace(file: string, text: string): Place[] {
  const [context, root] = ['applicationContextPath', 'rootPath'].map(
    (name) => new RegExp(`^\\s+${name}:\\s*['"]?([\\w/-]+)`, 'm').exec(text)?.[1],
  )
  return context || root ? [{ file, start: joinPaths(context ?? '', root ?? '').replace(/\/$/, '') }] : []
}

/** `new ServletContainer(config)` is put somewhere: `context.addServlet(servlet, "/api/*")`. */
function servletPlace(tracer: Tracing, { path: file }: Module): Place[] {
  const { program } = tracer
  const source = program.excerpt(file, 1, Number.POSITIVE_INFINITY)
  noteFilters(tracer, source)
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

/** A class of the program that puts its resources together anew decides where they stand. */
const movesResources = ({ program }: Tracing): boolean =>
  program
    .building('java', 'ModelProcessor')
    .some(({ path }) => /\bResource\.builder\(/.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY)))

/** How many folders two files have in common. */
function shared(one: string, other: string): number {
  const [own, parts] = [one.split('/').slice(0, -1), other.split('/').slice(0, -1)]
  const at = own.findIndex((part, index) => part !== parts[index])
  return at < 0 ? own.length : at
}

/** The place that is nearest to a file; of several as near as that, the one where most others stand. */
function nearestOf(
  places: readonly Place[],
  modules: readonly Module[],
): (module: Module) => string | undefined {
  const nearest = ({ path }: Module) => {
    const most = Math.max(...places.map(({ file }) => shared(file, path)))
    return new Set(places.flatMap(({ file, start }) => (shared(file, path) === most ? [start] : [])))
  }
  const counts = new Map<string, number>()
  for (const module of modules) {
    const [start = '', ...others] = nearest(module)
    if (others.length === 0) counts.set(start, (counts.get(start) ?? 0) + 1)
  }
  return (module) =>
    [...nearest(module)].sort((one, other) => (counts.get(other) ?? 0) - (counts.get(one) ?? 0))[0]
}

const settingsOfPath = [
  'quarkus.rest.path',
  'quarkus.resteasy-reactive.path',
  'quarkus.resteasy.path',
  'spring.jersey.application-path',
]
const settingsOfServer = ['quarkus.http.root-path', 'server.servlet.context-path', 'server.context-path']

/** What stands before the resources of each file. */
export function rootPaths(tracer: Tracing, modules: readonly Module[]): (module: Module) => string {
  const { program } = tracer
  if (movesResources(tracer)) return () => `/${hole('basePath')}`
  const places = [
    ...saidOf(tracer),
    ...placesInSettings(program),
    ...modules.flatMap((module) => servletPlace(tracer, module)),
  ]
  const setting = (names: readonly string[], { path }: Module) =>
    names.map((name) => settingNamed(program, name, path)).find((one) => one !== undefined)
  const isPlaced = places.length === 0 && placesServer(tracer, modules)
  const startFor = nearestOf(places, modules)
  return (module) => {
    const start = startFor(module) ?? setting(settingsOfPath, module)
    const context = setting(settingsOfServer, module)
    if (start === undefined && !context && isPlaced) return `/${hole('basePath')}`
    return joinPaths(withSettings(program, context ?? ''), withSettings(program, start ?? ''))
  }
}
