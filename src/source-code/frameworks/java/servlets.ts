import type { Type, TypeCode } from '../../code'
import { builtOf } from '../../program/links/parts'
import { sharedFolders } from '../../program/links/paths'
import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  allOf,
  hasHole,
  hole,
  holes,
  itemsOf,
  type Located,
  type Module,
  membersOf,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { Marks, methodOf } from '../marks'
import { servletsOfBeans } from './jetty-beans'
import { buildModules, moduleAround, standsAlone } from './modules'
import { rootsIn } from './roots'
import { settingsNamed, withSettings } from './settings'

// Servlets answer what comes to a program in Java. Their places are said in settings, or where the program starts them.

export interface Servlet {
  /** The file that says it: programs beside it may have another one. */
  file: string
  start: string
  /** All that is said of what it is. */
  about: string
  /** The packages that it has its controllers from, where it does not have all. */
  spaces?: readonly string[]
}

/** A part of a server that the program makes itself; one of them may have the controllers, others files. */
interface Context {
  file: string
  start: string
  hasControllers: boolean
}

/** The places of servlets, and of programs as a whole, that code has said so far. */
interface Said {
  servlets: Servlet[]
  contexts: { file: string; start: string }[]
  made: Context[]
}

const saidOf = once((): Said => ({ servlets: [], contexts: [], made: [] }))

/** `/api/*` has all below `/api`; others, such as `*.do`, say nothing of how addresses begin. */
const startOf = (pattern: string): string | undefined => /^(?=\/)([^*]*?)\/?\*?$/.exec(pattern)?.[1]

// ---- Settings

function servletsIn(file: string, text: string): Servlet[] {
  if (!/(?:^|\/)web\.xml$/.test(file) || file.includes('src/test/')) return []
  const nameIn = (part: string) => /<(?:servlet|filter)-name>\s*([^<]*[^<\s])/.exec(part)?.[1]
  // What answers may stand there as a filter, too, which others only pass.
  const written = text.matchAll(
    /<servlet>[\s\S]*?<\/servlet>|<filter>(?:(?!<\/filter>)[\s\S])*?(?:ServletContainer|Dispatcher)\s*<[\s\S]*?<\/filter>/g,
  )
  const about = new Map([...written].map(([servlet]) => [nameIn(servlet), servlet]))
  return text
    .split(/<(?:servlet|filter)-mapping>/)
    .slice(1)
    .flatMap((mapping): Servlet[] => {
      const name = nameIn(mapping) ?? ''
      const start = startOf(/<url-pattern>\s*([^<\s]+)/.exec(mapping)?.[1] ?? '')
      const isFilter = /<filter-name>/.test(mapping)
      return start === undefined || (isFilter && !about.has(name))
        ? []
        : [{ file, start, about: `${name} ${about.get(name) ?? ''}` }]
    })
}

/** All servlets of a kind. */
export const servletsOf = (tracer: Tracing, kind: RegExp): readonly Servlet[] =>
  [
    ...saidOf(tracer).servlets,
    ...[...tracer.program.settings].flatMap(([file, text]) => [
      ...servletsIn(file, text),
      ...servletsOfBeans(text).map((one) => ({ file, ...one })),
    ]),
  ].filter(({ about }) => kind.test(about))

const contextNames = ['server.servlet.context-path', 'server.context-path', 'quarkus.http.root-path']

const holesIn = (path: string) => path.match(holes)?.length ?? 0

/** Where the program stands that a file is built into; of several the one that is nearest to it. */
function rootOf(tracer: Tracing, path: string): string | undefined {
  const { program } = tracer
  const { contexts, made } = saidOf(tracer)
  const holding = made
    .filter(({ hasControllers }) => hasControllers)
    .sort((one, other) => holesIn(one.start) - holesIn(other.start))
  const said = (holding.length > 0 ? holding : contexts).map(({ file, start }) => ({
    folder: moduleAround(program, file),
    start,
  }))
  const roots = [...said, ...rootsIn(program)]
  const own = moduleAround(program, path)
  const [nearest] = roots
    .filter(({ folder }) => builtOf(buildModules(program), folder).has(own))
    .sort((one, other) => sharedFolders(`${other.folder}/`, path) - sharedFolders(`${one.folder}/`, path))
  if (nearest) return nearest.start
  // No build file says what any of them is built of.
  const isOnly = new Set(roots.map(({ start }) => start)).size === 1 && !standsAlone(program, path)
  return isOnly ? roots[0]!.start : undefined
}

/** The context path, which stands before all addresses of a program. */
export function contextPath(tracer: Tracing, { path }: Module): string | undefined {
  const { program } = tracer
  const all = contextNames.flatMap((name) => settingsNamed(program, name, path))
  // A module may belong to several programs: one that sets a context path takes precedence.
  const starts = all.map((one) => withSettings(program, one, path))
  if (starts.length > 0) return starts.find((one) => /[^/]/.test(one)) ?? ''
  return rootOf(tracer, path)
}

type Place = Pick<Servlet, 'file' | 'start'>

/**
 * The place that is nearest to a file; of several as near as that, the one where most others stand.
 * @param mayHold whether what the first file says may be meant for the second
 */
export function nearestOf(
  places: readonly Place[],
  modules: readonly Module[],
  mayHold = (_: string, __: string): boolean => true,
): (module: Module) => string | undefined {
  const nearest = ({ path }: Module) => {
    const own = places.filter(({ file }) => mayHold(file, path))
    const most = Math.max(...own.map(({ file }) => sharedFolders(file, path)))
    return new Set(own.flatMap(({ file, start }) => (sharedFolders(file, path) === most ? [start] : [])))
  }
  const counts = new Map<string, number>()
  for (const module of modules) {
    const [start = '', ...others] = nearest(module)
    if (others.length === 0) counts.set(start, (counts.get(start) ?? 0) + 1)
  }
  return (module) =>
    [...nearest(module)].sort((one, other) => (counts.get(other) ?? 0) - (counts.get(one) ?? 0))[0]
}

// ---- Code

const nameOf = (type: Type) => (type.is === 'named' ? type.name : '')

const context = 'AnnotationConfigWebApplicationContext'

/** What a servlet is made of, by the names of all that was handed over on the way. */
function aboutOf(value: Value | undefined, depth = 0): string {
  const one = oneOf(value)
  // `class ApiServlet extends HttpServletDispatcher` is one, too.
  if (one.is === 'type') return [one.code.name, ...one.code.bases.map(nameOf)].join(' ')
  if (one.is !== 'outside' || depth > 3) return ''
  const types = (one.types ?? []).map(({ type }) => (type.is === 'named' ? type.name : ''))
  return [one.path, one.maker, ...types, ...(one.args ?? []).map((arg) => aboutOf(arg, depth + 1))].join(' ')
}

/** The packages that a configuration has its controllers from. */
function scanned(tracer: Tracing, type: Located<'type'>): string[] {
  const marks = new Marks(tracer, type.module)
  return marks.all(type.code, 'ComponentScan').flatMap((mark) => {
    const said = marks.value(mark, 'value', 'basePackages')
    const names = (said?.is === 'list' ? said.items : allOf(said)).flatMap((one) => plainTextOf(one) ?? [])
    return names.length > 0 ? names : [type.module.code.space]
  })
}

function spacesOf(value: Value | undefined): readonly string[] {
  const one = oneOf(value)
  if (one.is !== 'outside') return []
  if (one.path === context) return one.data as string[]
  return (one.args ?? []).flatMap(spacesOf)
}

/** @param settings what the servlet is told at its start: `Map.of("resteasy.servlet.mapping.prefix", "/api")` */
function note(
  { tracer, module }: Pick<Call, 'tracer' | 'module'>,
  servlet: Value | undefined,
  patterns: readonly Value[],
  settings?: Value,
): void {
  const spaces = spacesOf(servlet)
  for (const pattern of patterns) {
    const said = allOf(pattern).map((one) => withSettings(tracer.program, pathIn(one), module.path))
    const place = said.find((one) => one.endsWith('/*')) ?? said[0] ?? ''
    // It has a place that only the running program knows.
    const start = startOf(place) ?? (spaces.length > 0 && hasHole(place) ? `/${hole('basePath')}` : undefined)
    if (start === undefined) continue
    const about = [aboutOf(servlet), ...namesIn(settings)].join(' ')
    saidOf(tracer).servlets.push({ file: module.path, start, about, ...(spaces.length > 0 && { spaces }) })
  }
}

function namesIn(settings: Value | undefined): string[] {
  const one = oneOf(settings)
  const said = one.is === 'outside' ? (one.args ?? []).flatMap((arg) => plainTextOf(arg) ?? []) : []
  return [...membersOf(one).keys(), ...said]
}

const flat = (values: readonly Value[]) => values.flatMap((one) => (one.is === 'list' ? itemsOf(one) : [one]))

/** `new ServletRegistrationBean<>(servlet, "/api/*")` */
const register: Native = (call) => {
  const [servlet, ...patterns] = call.args
  const isPath = servlet?.is === 'text'
  note(call, servlet, flat(patterns))
  return outside('ServletRegistration', { args: servlet && !isPath ? [servlet] : [] })
}

const addMapping: Native = (call) => {
  const one = oneOf(call.self)
  if (one.is === 'outside') note(call, one.args?.[0], flat(call.args))
  return call.self
}

const mappedLater = once((): Map<string, Value> => new Map())

/** `Tomcat.addServlet(context, "api", servlet)`, and then `context.addServletMappingDecoded("/api/*", "api")` */
function addNamed({ tracer, args: [, name, servlet] }: Call): Value {
  if (servlet) mappedLater(tracer).set(textOf(name) ?? '', servlet)
  return outside('ServletRegistration', { args: servlet ? [servlet] : [] })
}

const mapNamed: Native = (call) => {
  const named = mappedLater(call.tracer)
  const [pattern, name] = call.args
  if (pattern) note(call, named?.get(textOf(name) ?? ''), [pattern])
  return unknown
}

/** `context.addServlet(holder, "/api/*")`, or `context.addServlet("name", servlet)`, which gets its place afterwards. */
const addServlet: Native = (call) => {
  const [first, second, third] = call.args
  const around = contextOf(call.self)
  if (around && call.args.some((one) => isOfControllers.test(aboutOf(one)))) around.hasControllers = true
  if (third && textOf(second) !== undefined) return addNamed(call)
  const isNamed = textOf(first) !== undefined
  if (!isNamed && second) note(call, first, [second])
  return outside('ServletRegistration', { args: isNamed && second ? [second] : first ? [first] : [] })
}

const isOfControllers = /ServletContainer|Dispatcher|GuiceContainer|CXF\w*Servlet/

const contextOf = (value: Value | undefined): Context | undefined => {
  const one = oneOf(value)
  return one.is === 'outside' && /^(?:Servlet|WebApp)Context(?:Handler)?$/.test(one.path)
    ? (one.data as Context | undefined)
    : undefined
}

const setContext: Native = (call) => {
  const { tracer, module, args, self } = call
  const start = withSettings(tracer.program, pathIn(args[0]), module.path).replace(/\/$/, '')
  const source = tracer.program.excerpt(module.path, 1, Number.POSITIVE_INFINITY)
  const made = contextOf(self)
  // `base + "/api"`: `base` is only known at run time.
  if (made) made.start = /[\w-]/.test(start.replace(holes, '')) ? start : ''
  // One server of that kind may have many parts, and what stands at its root has no place of its own.
  const isPart = /\bDeploymentInfo\b/.test(source) && start !== ''
  if (!hasHole(start) && /^$|^\//.test(start) && (isPart || hasContext.test(source)))
    saidOf(tracer).contexts.push({ file: module.path, start })
  return self
}
const hasContext =
  /\bServletContextHandler\b|\bWebAppContext\b|\bWebServerFactory\b|ServletWebServerFactory\b/

/** `new ServletContextHandler(server, "/shop")`, `new WebAppContext("src/main/webapp", "/shop")` */
const makeContext =
  (name: string): Native =>
  ({ module, tracer, args }) => {
    const start = plainTextOf(args.findLast((one) => oneOf(one).is === 'text'))
    const isPlaced = start !== undefined && /^\/[\w/-]+$/.test(start)
    const { contexts, made } = saidOf(tracer)
    if (isPlaced) contexts.push({ file: module.path, start })
    const data: Context = { file: module.path, start: isPlaced ? start : '', hasControllers: false }
    made.push(data)
    return outside(name, { args, data })
  }

/** `app.setDefaultProperties(Map.of("server.servlet.context-path", "/shop"))` */
const setProperties: Native = ({ tracer, module, args, self }) => {
  const named = [...membersOf(args[0])]
  const [name, value] = args.map(plainTextOf)
  if (name && args[1]) named.push([name, args[1]])
  else if (name?.includes('=')) named.push([name.split('=')[0]!, { is: 'text', text: name.split('=')[1]! }])
  for (const [key, one] of named) {
    const start = plainTextOf(one) ?? value
    if (contextNames.includes(key) && start) saidOf(tracer).contexts.push({ file: module.path, start })
  }
  return self
}

const addSpaces: Native = ({ tracer, args, self }) => {
  const one = oneOf(self)
  if (one.is === 'outside' && Array.isArray(one.data))
    one.data.push(
      ...flat(args).flatMap((arg) => (arg.is === 'type' ? scanned(tracer, arg) : (plainTextOf(arg) ?? []))),
    )
  return self
}

/** `class Start extends AbstractAnnotationConfigDispatcherServletInitializer`, or one of the program's own that does. */
const startsServlet = (tracer: Tracing, { bases }: TypeCode, module: Module, depth = 0): boolean =>
  bases.some((type) => {
    if (nameOf(type).endsWith('DispatcherServletInitializer')) return true
    const of = tracer.meanings.of({ type, module })
    return of.is === 'defined' && depth < 5 && startsServlet(tracer, of.code, of.module, depth + 1)
  })

/** What `getServletConfigClasses()` names is all that such a servlet has. */
function servletOf(tracer: Tracing, code: TypeCode, module: Module): Value {
  const named = code.methods.find((one) => one.name === 'getServletConfigClasses')
  const said = named ? flat([tracer.call(methodOf(named, code, module), [], module)]) : []
  const spaces = said.flatMap((one) => (one.is === 'type' ? scanned(tracer, one) : []))
  return outside('DispatcherServletInitializer', { args: [outside(context, { data: spaces })] })
}

/** What a program says of its server in annotations and constants. */
export function readStart(tracer: Tracing, code: TypeCode, module: Module): void {
  const isStart = !code.abstract && startsServlet(tracer, code, module)
  for (const method of code.methods) {
    const isPlace = isStart && method.name === 'getServletMappings'
    const isChange = method.returns && nameOf(method.returns).startsWith('WebServerFactoryCustomizer')
    if (!isPlace && !isChange) continue
    const said = tracer.call(methodOf(method, code, module), [], module)
    if (isPlace) note({ tracer, module }, servletOf(tracer, code, module), flat([said]))
    else tracer.call(said, [unknown], module)
  }
}
export const javaServlets: Knowledge['calls'] = {
  ...each('ServletRegistrationBean DispatcherServletRegistrationBean', register),
  ...methodsOf(['ServletRegistration', 'ServletRegistrationBean', 'ServletRegistration.Dynamic', 'Dynamic'], {
    ...each('addMapping addUrlMappings setUrlMappings', addMapping),
  }),
  'any.addServlet': addServlet,
  // `serve("/api/*").with(GuiceContainer.class)`
  'any.serve': ({ args }) => outside('java.Served', { args }),
  'java.Served.with': (call) => {
    const patterns = call.self?.is === 'outside' ? (call.self.args ?? []) : []
    note(call, call.args[0], patterns, call.args[1])
    return unknown
  },
  'any.setContextPath': setContext,
  ServletContextHandler: makeContext('ServletContextHandler'),
  WebAppContext: makeContext('WebAppContext'),
  // `tomcat.addContext("/shop", "/var/shop")`: the other one is a folder.
  ...methodsOf(
    ['Tomcat'],
    each('addContext addWebapp', (call) =>
      makeContext('tomcat.Context')({ ...call, args: call.args.slice(0, 1) }),
    ),
  ),
  ...each('any.addServletMappingDecoded any.addServletMapping', mapNamed),
  ...each('any.setDefaultProperties System.setProperty SpringApplicationBuilder.properties', setProperties),
  [context]: () => outside(context, { data: [] }),
  ...methodsOf([context], each('register scan', addSpaces)),
}
