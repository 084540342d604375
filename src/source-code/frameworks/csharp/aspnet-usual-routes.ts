import type { FunctionCode, TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Located, Module } from '../../program/values'
import { foreignBase } from './aspnet-marks'

// One rule may give all actions their addresses: `{controller=Home}/{action=Index}/{id?}`.

export interface UsualRoute {
  /** Stands before the names of controllers. */
  start: string
  /** Variables at the end, for actions that take them. */
  rest: readonly string[]
  /** Which action answers where no name stands. */
  first: string
}

const saysRoutes = /(?:Program|Startup|Endpoint|Rout\w*|WebApi\w*|AreaRegistration|Global\.asax)\w*\.cs$/

interface Source {
  path: string
  text: string
}

const sourcesOf = once(({ program }: Tracing): Source[] =>
  program.paths.flatMap((path) =>
    saysRoutes.test(path) ? { path, text: program.excerpt(path, 1, 10_000) } : [],
  ),
)

/** The files that define the routes of a page: those of its area, else its project, else the whole program. */
function sourcesFor(tracer: Tracing, path: string): string[] {
  const all = sourcesOf(tracer).filter(({ text }) => /\bMap\w*Route\(/.test(text))
  const area = /^(?:.*\/)?Areas\/\w+\//.exec(path)?.[0]
  const ofArea = all.filter((one) => area && one.path.startsWith(area) && isArea.test(one.path))
  const project = [...tracer.program.settings.keys()]
    .filter((one) => one.endsWith('.csproj'))
    .map((one) => one.slice(0, one.lastIndexOf('/') + 1))
    .filter((one) => path.startsWith(one))
    .sort((one, other) => other.length - one.length)[0]
  const others = all.filter((one) => !isArea.test(one.path))
  const own = others.filter((one) => project !== undefined && one.path.startsWith(project))
  return [ofArea, own, others].find((some) => some.length > 0)?.map(({ text }) => text) ?? []
}
const isArea = /AreaRegistration\.cs$/

const conventional =
  /\bMap(?:Controller)?Route\(\s*(?:name:\s*)?"[^"]*",\s*(?:(?:pattern|template|url):\s*)?"\/?([^"{]*)\{controller\b(?:=(\w+))?[^}]*\}\/\{action\b(?:=(\w+))?[^}]*\}([^"]*)"/g

const usualRoutes = once((): Map<string, UsualRoute | undefined> => new Map())

export function usualRoute(tracer: Tracing, { path }: Module): UsualRoute | undefined {
  const known = usualRoutes(tracer)
  if (!known.has(path)) known.set(path, usualOf(sourcesFor(tracer, path)))
  return known.get(path)
}

function usualOf(sources: readonly string[]): UsualRoute | undefined {
  const rules = sources.flatMap((source) =>
    [...source.matchAll(conventional)].map(
      ([, start = '', controller = 'Home', action = 'Index', end = '']): UsualRoute => ({
        start,
        rest: variablesIn(end),
        first: `${controller}/${action}`,
      }),
    ),
  )
  if (sources.some((one) => /\bMapDefaultControllerRoute\(/.test(one)))
    rules.push({ start: '', rest: ['id'], first: 'Home/Index' })
  // One that is put together of parts
  if (rules.length === 0 && sources.some((one) => /\{controller\b[^}]*\}+\/\{/.test(one)))
    rules.push({ start: '', rest: [], first: '' })
  // Where several rules hold, the shortest address is the usual one.
  return rules.sort((one, other) => one.start.length - other.start.length)[0]
}

const variablesIn = (path: string): string[] => [...path.matchAll(/\{(\w+)/g)].map(([, name]) => name!)

/** What an action may also find in its address: `{id?}`. */
export function usualRest({ rest }: UsualRoute, { parameters }: FunctionCode): string {
  const isTaken = (name: string) => parameters.some((one) => one.name === name && one.marks.length === 0)
  const missing = rest.findIndex((name) => !isTaken(name))
  return (missing < 0 ? rest : rest.slice(0, missing)).map((name) => `/{${name}?}`).join('')
}

// ---- `config.Routes.MapHttpRoute("DefaultApi", "api/{controller}/{id}", …)` of Web API, whose actions are called `GetCar`

const ofApi =
  /\bMapHttpRoute\(\s*(?:name:\s*)?[^,]+,\s*(?:routeTemplate:\s*)?"\/?([^"]*\{controller\}[^"]*)"/g

/** Whether a class is a controller of Web API, which has rules of its own. */
export const isOfWebApi = (tracer: Tracing, code: TypeCode, module: Module): boolean =>
  foreignBase(tracer, { is: 'type', code, module, statics: new Map() }, /^ApiController$/) !== ''

export const isWebApiAction = ({ name, exported, fixed }: FunctionCode): boolean =>
  exported === true && !fixed && !/^(?:Dispose|Initialize|ExecuteAsync|Validate)$/.test(name)

/** The method that such an action answers, unless a mark says it. */
export const verbOfName = ({ name }: FunctionCode): string =>
  /^(?:Get|Post|Put|Patch|Delete|Head|Options)/i.exec(name)?.[0].toUpperCase() ?? 'POST'

const apiRules = once((tracer: Tracing) =>
  sourcesOf(tracer).flatMap(({ text }) => [...text.matchAll(ofApi)].map(([, path]) => path!)),
)

/** Where such an action stands by the rules of its program: of several that look alike, its own name says which is meant. */
export function webApiPath(
  tracer: Tracing,
  method: FunctionCode,
  all: readonly Located<'function'>[],
): string | undefined {
  const rules = apiRules(tracer)
  const alike = all.filter(({ code }) => hasNoPlace(code) && looksOf(code) === looksOf(method))
  const rule = (alike.length > 1 && rules.find((one) => one.includes('{action}'))) || rules[0]
  return rule?.replace(/\/?\{(?!controller\b|action\b)(\w+)\??\}/g, (part, name) => {
    const taken = method.parameters.find((one) => one.name.toLowerCase() === name.toLowerCase())
    const isOptional = taken?.value !== undefined || taken?.type?.is === 'nullable'
    if (!taken) return ''
    return isOptional ? part.replace(/\??\}/, '?}') : part
  })
}

const hasNoPlace = (method: FunctionCode) =>
  isWebApiAction(method) && !method.marks.some(({ name }) => name === 'Route')

const looksOf = (method: FunctionCode) =>
  `${verbOfName(method)} ${method.parameters.map(({ name }) => name).join()}`
