import type { FunctionCode, Mark, TypeCode } from '../../code'
import { joinParts } from '../../program/links/csharp-parts'
import type { Tracing } from '../../program/natives'
import { givesNothing } from '../../program/vague'
import { hole, type Located, type Module } from '../../program/values'
import { Marks, meantIn, methodsOfType } from '../marks'
import { joinPaths, type Reading } from '../routes'
import { noteForgery } from './aspnet-antiforgery'
import { noteNothing } from './aspnet-app-modules'
import { readAppService } from './aspnet-app-services'
import { noteAskedVersion } from './aspnet-asked-versions'
import { routerFor } from './aspnet-branches'
import { conventionsOf, prefixIn } from './aspnet-conventions'
import { isOfEndpoints, readHandler } from './aspnet-handlers'
import { writeFor } from './aspnet-json'
import { groupOf, isMadeAnswering, isUnreadMark, routeMark, verbs } from './aspnet-marks'
import { isOfOData, odataRoute } from './aspnet-odata'
import { pagesOf } from './aspnet-pages'
import { hasModules } from './aspnet-programs'
import { results } from './aspnet-results'
import { authorizedBy } from './aspnet-schemes'
import { readServiceBase } from './aspnet-service-bases'
import { noteSignIn } from './aspnet-sign-in'
import {
  isOfWebApi,
  isWebApiAction,
  type UsualRoute,
  usualRest,
  usualRoute,
  verbOfName,
  webApiPath,
} from './aspnet-usual-routes'
import { versionsOf, withVersions } from './aspnet-versions'
import { noteFormats, noteMediaTypes, noteRefusals, noteWrapped } from './aspnet-wrappers'

// Classes whose methods answer requests: `[Route("api/[controller]")] public class CarsController : ControllerBase`

interface Controller {
  tracer: Tracing
  module: Module
  marks: Marks
  name: string
  area: string
  /** What stands above the class itself. */
  own: readonly Mark[]
  /** The same, and what stands above all that it builds on. */
  around: readonly Mark[]
  /** Where its addresses begin. */
  starts: readonly string[]
  /** The class itself says that, not one that it builds on. */
  isPlaced: boolean
  /** Its addresses begin with this, whatever they say. */
  group: string | undefined
  isOData: boolean
  isWebApi: boolean
  /** The rule that gives places to actions without one. */
  usual: UsualRoute | undefined
  handlers: readonly Located<'function'>[]
}

const makesControllers = ({ program }: Tracing): boolean =>
  ['ControllerFeatureProvider', 'IApplicationFeatureProvider'].some(
    (name) => program.building('csharp', name).length > 0,
  )

function controllerOf(tracer: Tracing, code: TypeCode, module: Module): Controller | undefined {
  joinParts(tracer.program, code, module)
  const marks = new Marks(tracer, module, code)
  const isMarked =
    code.methods.some((method) => method.marks.some(({ name }) => Object.hasOwn(verbs, name))) &&
    isMadeAnswering(tracer, code, module)
  const isNamed = /Controller$/.test(code.name) || /Controller/.test(JSON.stringify(code.bases))
  if (code.sort !== 'class' || !(isMarked || isNamed || marks.find(code, 'ApiController'))) return undefined
  // Those that wait for a type are only there to build on, unless the program makes some of them.
  if (code.parameters.length > 0 && !makesControllers(tracer)) return undefined
  const own = code.marks
  const around = [...own, ...baseMarks(tracer, code, module)]
  const placesIn = (all: readonly Mark[]) => all.flatMap((one) => routeMark(tracer, marks, module, one) ?? [])
  const group = groupOf(tracer, marks, module, own)
  // What a class says takes the place of what it inherits.
  const places = placesIn(own)
  const said = places.length > 0 ? places : placesIn(around)
  return {
    tracer,
    module,
    marks,
    name: code.name.replace(/Controller$/, ''),
    area: areaOf(tracer, code, module),
    own,
    around,
    starts: group === undefined ? said.map(({ paths }) => paths[0]?.replace(/^~/, '') ?? '') : [group],
    isPlaced: places.length > 0,
    group,
    isOData: isOfOData(tracer, code, module),
    isWebApi: isOfWebApi(tracer, code, module),
    usual: usualRoute(tracer, module),
    handlers: [...methodsOfType(tracer, code, module)],
  }
}

interface Action {
  method: FunctionCode
  name: string
  answered: readonly { verb: string; paths: readonly string[] }[]
  /** Where a rule puts it by the names of both. */
  named: string | undefined
}

/** What a method answers: a mark says it, or its name, or what it takes and gives back. */
function actionOf(controller: Controller, method: FunctionCode): Action {
  const { tracer, module, marks, area, around, starts, isWebApi } = controller
  const said = method.marks.flatMap((one) => routeMark(tracer, marks, module, one) ?? [])
  const name = marks.text(marks.find(method, 'ActionName')) ?? method.name.replace(/Async$/, '')
  const isBare = starts.length === 0 && said.every(({ paths }) => paths.length === 0)
  const given = isBare ? pagesOf(tracer, controller.name, name, area) : []
  const beside = [
    ...said.flatMap(({ methods, paths }) => (methods.length === 0 ? paths : [])),
    ...given.map(({ path }) => path),
  ]
  const isPlacedByName = isWebApi && beside.length === 0 && !marks.find({ marks: controller.own }, 'Route')
  const named = isPlacedByName ? webApiPath(tracer, method, controller.handlers) : undefined
  const marked = said.flatMap(({ methods, paths }) =>
    methods.map((verb) => ({ verb, paths: paths.length > 0 ? paths : beside })),
  )
  const answering = (answered: Action['answered']): Action => ({ method, name, answered, named })
  if (marked.length > 0) return answering(marked)
  const unnamed = controller.isOData ? odataRoute(tracer, controller.name, method) : undefined
  if (unnamed) return answering([{ verb: unnamed.verb, paths: [unnamed.path] }])
  if (isWebApi && (named ?? beside[0]) !== undefined && isWebApiAction(method))
    return answering([{ verb: verbOfName(method), paths: beside }])
  // `[Route("search")] public Car[] Search()` may answer with anything.
  const isPlacedItself = said.length > 0 && method.exported === true && !method.fixed
  const isAnswering = isAction(method)
    ? beside.length > 0 ||
      controller.usual ||
      (controller.isPlaced && !marks.find({ marks: around }, 'ApiController'))
    : isPlacedItself || given.some(({ path }) => !path.includes('{action'))
  // It answers any method, and mostly shows a page.
  const verb = given.find((one) => one.verb)?.verb ?? (takesBody(method) ? 'POST' : 'GET')
  return answering(isAnswering ? [{ verb, paths: beside }] : [])
}

/** Where pages stand that say no address. */
function usualStarts({ name, area, isOData, usual }: Controller, action: Action): string[] {
  const above = area ? `${area}/` : (usual?.start ?? '')
  // A model says where those of OData stand, whose names are no part of their addresses.
  if (isOData && !usual) return [hole('path')]
  const starts = [`${above}[controller]/[action]${usual ? usualRest(usual, action.method) : ''}`]
  // The default page and the default action can be left out of an address.
  const [home, first] = usual?.first.split('/') ?? []
  if (first === action.name) starts.push(`${above}[controller]`)
  if (!area && first === action.name && home === name) starts.push(above)
  return starts
}

function addressesOf(controller: Controller, action: Action, own: readonly string[]): string[] {
  const { tracer, module, marks, name, area, around, starts, group, usual } = controller
  const conventions = conventionsOf(tracer)
  const { written, tokens } = conventions
  const prefix = prefixIn(conventions, module.code.space)
  const whole = (path: string) => {
    const filled = path
      .replace(/\[controller\]|\{controller\b[^}]*\}/gi, written(name))
      .replace(/\[area\]|\{area\b[^}]*\}/gi, area)
      .replace(/\[action\]|\{action\b[^}]*\}/gi, written(action.name))
      .replace(/(?<!\[)\[(\w+)\](?!\])/g, (_, token) => tokens.get(token) ?? hole(token))
    return withVersions(filled, () => versionsOf(tracer, marks, module, action.method, around))
  }
  const isApi = around.some((one) => one.name === 'ApiController') && !usual
  const isPlaced = starts.length + own.length > 0 || isApi
  const heads =
    action.named !== undefined && own.length === 0
      ? [action.named]
      : starts.length > 0
        ? starts
        : isPlaced
          ? ['']
          : usualStarts(controller, action)
  return heads.flatMap(whole).flatMap((start) =>
    (own.length > 0 ? own : ['']).flatMap(whole).map((path) => {
      // A path that begins with a slash stands for itself.
      const isAlone = /^[~/]/.test(path) && group === undefined
      const all = isAlone ? path.replace(/^~/, '') : joinPaths(start, path)
      return isAlone || start.startsWith('/') ? all : joinPaths(prefix, all)
    }),
  )
}

function readAction(reading: Reading, controller: Controller, handler: Located<'function'>): void {
  const { tracer, module, name, around, isOData, isWebApi } = controller
  const { contract } = reading
  const method = handler.code
  contract.tags = [name]
  writeFor(tracer, module, 'controllers')
  const all = [...method.marks, ...around]
  const says = (mark: string) => all.some((one) => one.name === mark)
  const isOpen = says('AllowAnonymous')
  const authorized = authorizedBy(tracer, module, all)
  noteSignIn(reading, { authorized, isOpen, marks: all })
  noteForgery(reading, all)
  if (says('ApiVersion') && !says('ApiVersionNeutral')) noteAskedVersion(reading)
  // `[AuthorizeAdmin]`, a filter that can't be seen through.
  const isUnread = (one: Mark) => one.name.startsWith('Authorize') || isUnreadMark(tracer, module, one)
  if (authorized.length === 0 && !isOpen && all.some(isUnread)) contract.guards.push({ does: 'unknown' })
  const sent = isWebApi || isOData ? 'either' : 'form'
  readHandler(reading, handler, says('ApiController') ? 'body' : sent)
  if (hasModules(tracer) && method.returns && givesNothing(method.returns)) noteNothing(contract)
  noteWrapped(reading, module, all)
  noteRefusals(reading, module, all)
  if (!isWebApi) noteMediaTypes(reading, all, isOfEndpoints(method))
  noteFormats(reading, module, all)
}

export function readControllers(tracer: Tracing, module: Module): void {
  for (const { code } of module.types.values()) {
    if (code.abstract || readAppService(tracer, code, module) || readServiceBase(tracer, code, module))
      continue
    const controller = controllerOf(tracer, code, module)
    if (!controller) continue
    const router = routerFor('controllers', { tracer })
    for (const handler of controller.handlers) {
      const method = handler.code
      if (controller.marks.find(method, 'NonAction')) continue
      const action = actionOf(controller, method)
      for (const { verb, paths } of action.answered)
        for (const path of addressesOf(controller, action, paths))
          router.add({
            is: 'route',
            route: {
              method: verb,
              path,
              module,
              line: method.line,
              handlers: [handler],
              read: (reading) => readAction(reading, controller, handler),
            },
          })
    }
  }
}

/** `[Area("Admin")]`, above a controller or one that it builds on, puts all its pages below that name. */
function areaOf(tracer: Tracing, code: TypeCode, module: Module): string {
  const marks = new Marks(tracer, module)
  const mark = marks.find(code, 'Area')
  if (mark) return marks.text(mark) ?? hole('area')
  for (const type of code.bases) {
    const base = tracer.meanings.of({ type, module })
    const area = base.is === 'defined' && base.code !== code && areaOf(tracer, base.code, base.module)
    if (area) return area
  }
  return ''
}

/** What a controller shows without saying where; `View` and its like only take the place of what the framework has. */
const isAction = ({ name, exported, fixed, marks, returns }: FunctionCode): boolean =>
  exported === true &&
  !fixed &&
  !/^(?:Partial)?View$|^Redirect/.test(name) &&
  !Object.hasOwn(results, name) &&
  /Result"/.test(JSON.stringify(returns ?? '')) &&
  !marks.some(({ name }) => name === 'NonAction')

/** `Import([FromBody] Car car)`, `Import(IFormFile file)`: what only comes with a body. */
const takesBody = ({ parameters }: FunctionCode): boolean =>
  parameters.some(
    ({ marks, type }) =>
      marks.some(({ name }) => name === 'FromBody' || name === 'FromForm') ||
      /"name":"IFormFile(?:Collection)?"/.test(JSON.stringify(type ?? '')),
  )

function baseMarks(tracer: Tracing, type: TypeCode, module: Module): TypeCode['marks'] {
  return type.bases.flatMap((base) => {
    const of = tracer.meanings.of({ type: base, module })
    return of.is === 'defined' && of.code !== type
      ? [
          ...meantIn(of.code.marks, new Marks(tracer, of.module, of.code)),
          ...baseMarks(tracer, of.code, of.module),
        ]
      : []
  })
}
