import type { FunctionCode, Mark, TypeCode } from '../../code'
import { projectAround } from '../../program/links/csharp'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { givesNothing } from '../../program/vague'
import { hole, type Module, oneOf, outside, pathIn, text, type Value } from '../../program/values'
import { each } from '../../types/basics'
import type { Framework } from '../framework'
import { Marks, meantIn, methodsOfType } from '../marks'
import { joinPaths, Routers, routerValue } from '../routes'
import { antiforgery, noteForgery } from './aspnet-antiforgery'
import { appModules, noteNothing } from './aspnet-app-modules'
import { readAppService } from './aspnet-app-services'
import { appTypes } from './aspnet-app-types'
import { askedVersions, noteAskedVersion } from './aspnet-asked-versions'
import { branches, routerFor, style } from './aspnet-branches'
import { configured } from './aspnet-configured'
import { conventions, conventionsOf } from './aspnet-conventions'
import { describedHeaders } from './aspnet-described-headers'
import { closeAll, endpoints } from './aspnet-endpoints'
import { noteTeller } from './aspnet-error-answers'
import { answersErrors, isOfEndpoints, readHandler } from './aspnet-handlers'
import { json, writeFor } from './aspnet-json'
import { groupOf, isMadeAnswering, isUnreadMark, routeAttributes, routeMark, verbs } from './aspnet-marks'
import { middlewareMembers } from './aspnet-middleware'
import { isOfOData, odata, odataRoute } from './aspnet-odata'
import { pages, pagesOf } from './aspnet-pages'
import { pathBase, usePathBase } from './aspnet-path-base'
import { hasModules, noteStarted } from './aspnet-programs'
import { besidePage, readLonePages, readPage } from './aspnet-razor'
import { wholeRequests } from './aspnet-requests'
import { responses } from './aspnet-responses'
import { emptyResults, madeResults, results, typedResults } from './aspnet-results'
import { authorizedBy, schemes } from './aspnet-schemes'
import { readServiceBase, serviceBases, serviceMembers } from './aspnet-service-bases'
import { settings } from './aspnet-settings'
import { lookAtMiddleware, noteSignIn, signingIn, userMembers } from './aspnet-sign-in'
import {
  isOfWebApi,
  isWebApiAction,
  usualRest,
  usualRoute,
  verbOfName,
  webApiPath,
} from './aspnet-usual-routes'
import { versions, versionsOf, withVersions } from './aspnet-versions'
import { noteFormats, noteMediaTypes, noteWrapped, wrappers } from './aspnet-wrappers'

const makesControllers = ({ program }: Tracing): boolean =>
  ['ControllerFeatureProvider', 'IApplicationFeatureProvider'].some(
    (name) => program.building('csharp', name).length > 0,
  )

function read(tracer: Tracing, module: Module): void {
  for (const { code } of module.types.values()) {
    if (code.abstract || readAppService(tracer, code, module) || readServiceBase(tracer, code, module))
      continue
    const marks = new Marks(tracer, module, code)
    const isMarked =
      code.methods.some((method) => method.marks.some(({ name }) => Object.hasOwn(verbs, name))) &&
      isMadeAnswering(tracer, code, module)
    const isNamed = /Controller$/.test(code.name) || /Controller/.test(JSON.stringify(code.bases))
    if (code.sort !== 'class' || !(isMarked || isNamed || marks.find(code, 'ApiController'))) continue
    // Those that wait for a type are only there to build on, unless the program makes some of them.
    if (code.parameters.length > 0 && !makesControllers(tracer)) continue
    // What stands above one part of a class holds for all of them.
    const parts = partsOf(tracer, code, module)
    // One part says what the class builds on: without that, `Response` and `User` mean nothing in the others.
    if (code.bases.length === 0) code.bases = parts.find(({ bases }) => bases.length > 0)?.bases ?? []
    const ownMarks = parts.flatMap((part) => part.marks)
    const around = [...ownMarks, ...parts.flatMap((part) => baseMarks(tracer, part, module))]
    const name = code.name.replace(/Controller$/, '')
    const { prefix, written, tokens } = conventionsOf(tracer)
    // What a class says takes the place of what it inherits.
    const routesOf = (all: readonly Mark[]) =>
      all.flatMap((one) => routeMark(tracer, marks, module, one) ?? [])
    const own = routesOf(ownMarks)
    const group = groupOf(tracer, marks, module, ownMarks)
    const said = own.length > 0 ? own : routesOf(around)
    const starts = group === undefined ? said.map(({ paths }) => paths[0]?.replace(/^~/, '') ?? '') : [group]
    const area = areaOf(tracer, code, module)
    const isOData = isOfOData(tracer, code, module)
    const isWebApi = isOfWebApi(tracer, code, module)
    const router = routerFor('controllers', { tracer })
    const handlers = [...methodsOfType(tracer, code, module)]
    for (const handler of handlers) {
      const method = handler.code
      const said = routesOf(method.marks)
      if (marks.find(method, 'NonAction')) continue
      const beside = said.flatMap(({ methods, paths }) => (methods.length === 0 ? paths : []))
      const isBare = starts.length === 0 && said.every(({ paths }) => paths.length === 0)
      const action = marks.text(marks.find(method, 'ActionName')) ?? method.name.replace(/Async$/, '')
      const given = isBare ? pagesOf(tracer, name, action, area) : []
      beside.push(...given.map(({ path }) => path))
      const answered = said.flatMap(({ methods, paths }) => methods.map((verb) => ({ verb, paths })))
      const unnamed = isOData && answered.length === 0 ? odataRoute(tracer, name, method) : undefined
      if (unnamed) answered.push({ verb: unnamed.verb, paths: [unnamed.path] })
      // `[Route("search")] public Car[] Search()` may answer with anything.
      const isPlacedItself = said.length > 0 && method.exported === true && !method.fixed
      // It answers any method, and mostly shows a page.
      const byConvention = usualRoute(tracer, module)
      const isPlacedByName = isWebApi && beside.length === 0 && !marks.find({ marks: ownMarks }, 'Route')
      const named = isPlacedByName ? webApiPath(tracer, method, handlers) : undefined
      if (answered.length === 0 && isWebApi && (named ?? beside[0]) !== undefined && isWebApiAction(method))
        answered.push({ verb: verbOfName(method), paths: [] })
      const isAnswering = isAction(method)
        ? beside.length > 0 ||
          byConvention ||
          (own.length > 0 && !marks.find({ marks: around }, 'ApiController'))
        : isPlacedItself || given.some(({ path }) => !path.includes('{action'))
      const usualVerb = given.find(({ verb }) => verb)?.verb ?? (takesBody(method) ? 'POST' : 'GET')
      if (answered.length === 0 && isAnswering) answered.push({ verb: usualVerb, paths: [] })
      const versioned = (path: string) =>
        withVersions(path, () => versionsOf(tracer, marks, module, method, around))
      for (const { verb, paths } of answered) {
        const own = paths.length > 0 ? paths : beside
        const filled = (path: string) =>
          path
            .replace(/\[controller\]|\{controller\b[^}]*\}/gi, written(name))
            .replace(/\[area\]|\{area\b[^}]*\}/gi, area)
            .replace(/\[action\]|\{action\b[^}]*\}/gi, written(action))
            .replace(/(?<!\[)\[(\w+)\](?!\])/g, (_, token) => tokens.get(token) ?? hole(token))
        // Pages that say no address stand where the framework puts them.
        const isApi = around.some((one) => one.name === 'ApiController') && !byConvention
        const isPlaced = starts.length + own.length > 0 || isApi
        const above = area ? `${area}/` : (byConvention?.start ?? '')
        const rest = byConvention ? usualRest(byConvention, method) : ''
        // A model says where those of OData stand, whose names are no part of their addresses.
        const isOfModel = isOData && !byConvention
        const usual = isPlaced ? [''] : [isOfModel ? hole('path') : `${above}[controller]/[action]${rest}`]
        // The default page and the default action can be left out of an address.
        const [home, first] = byConvention?.first.split('/') ?? []
        if (!isPlaced && first === action) usual.push(`${above}[controller]`)
        if (!isPlaced && !area && first === action && home === name) usual.push(above)
        const heads = named !== undefined && own.length === 0 ? [named] : starts.length > 0 ? starts : usual
        for (const start of heads.map(filled).flatMap(versioned)) {
          for (const path of (own.length > 0 ? own : ['']).map(filled).flatMap(versioned)) {
            // A path that begins with a slash stands for itself.
            const isAlone = /^[~/]/.test(path) && group === undefined
            const whole = isAlone ? path.replace(/^~/, '') : joinPaths(start, path)
            const isFree = isAlone || start.startsWith('/')
            router.add({
              is: 'route',
              route: {
                method: verb,
                path: isFree ? whole : joinPaths(prefix, whole),
                module,
                line: method.line,
                handlers: [handler],
                read: (reading) => {
                  reading.contract.tags = [name]
                  writeFor(tracer, module, 'controllers')
                  const all = [...method.marks, ...around]
                  const says = (mark: string) => all.some((one) => one.name === mark)
                  const isOpen = says('AllowAnonymous')
                  const authorized = authorizedBy(tracer, module, all)
                  noteSignIn(reading, { authorized, isOpen, marks: all })
                  noteForgery(reading, all)
                  if (says('ApiVersion') && !says('ApiVersionNeutral')) noteAskedVersion(reading)
                  // `[AuthorizeAdmin]`, a filter that can't be seen through.
                  const isUnread = (one: Mark) =>
                    one.name.startsWith('Authorize') || isUnreadMark(tracer, module, one)
                  if (authorized.length === 0 && !isOpen && all.some(isUnread))
                    reading.contract.guards.push({ does: 'unknown' })
                  const sent = isWebApi || isOData ? 'either' : 'form'
                  readHandler(reading, handler, says('ApiController') ? 'body' : sent)
                  if (hasModules(tracer) && method.returns && givesNothing(method.returns))
                    noteNothing(reading.contract)
                  noteWrapped(reading, module, all)
                  if (!isWebApi) noteMediaTypes(reading, all, isOfEndpoints(method))
                  noteFormats(reading, module, all)
                },
              },
            })
          }
        }
      }
    }
  }
}

/** `class Dogs : ICarterModule` adds its routes, and a `CarterModule` below what it hands to that. */
function readModules(tracer: Tracing, module: Module): void {
  for (const type of module.types.values()) {
    const { code } = type
    const add = code.methods.find((one) => one.name === 'AddRoutes')
    if (!add || !code.bases.some((base) => base.is === 'named' && /^I?CarterModule$/.test(base.name)))
      continue
    const self = tracer.call(type, [], module)
    const above = self.is === 'object' ? oneOf(self.members.get('super')) : undefined
    const router = routerFor('modules', { tracer })
    if (above?.is === 'outside') router.prefix = pathIn(above.args?.[0])
    const made = code.methods.find(({ name }) => name === 'constructor')
    if (made && /"name":"RequireAuthorization"/.test(JSON.stringify(made.body))) closeAll(router)
    const method: Value = { is: 'function', code: add, scope: module.scope, self }
    tracer.call(method, [routerValue('IEndpointRouteBuilder', router)], module)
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

/** `partial class UsersController` may stand in several files. */
const partsOf = ({ program }: Tracing, code: TypeCode, { code: { space }, path }: Module): TypeCode[] => {
  const isBeside = (other: Module) =>
    other.code.space === space && projectAround(program, other.path) === projectAround(program, path)
  const others = program.defining('csharp', code.name).flatMap((other) => {
    const part = isBeside(other) ? other.types.get(code.name) : undefined
    return part && part.code !== code ? [part.code] : []
  })
  return [code, ...others]
}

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

/** `UseStartup(_ => new Startup(settings))`: one that needs something is made by the program itself. */
const startWith: Native = ({ tracer, args: [make], module, self }) => {
  const made = make && tracer.call(make, [], module)
  for (const name of made ? ['ConfigureServices', 'Configure'] : []) {
    const method = tracer.member(made!, name, module)
    if (method.is === 'function') tracer.call(method, [], module)
  }
  return self
}

export const aspnet: Framework = {
  style,
  uses: /\bclass\s+\w+[^{;]{0,300}:\s*\w*Service(?:Base)?\b|\bIDynamic(?:Web)?Api(?:Controller)?\b|\bclass\s+\w+(?:Controller|App(?:lication)?Service)\b|\bMvcOptions\b|\bWebApplication\b|\bIApplicationBuilder\b|\bIEndpointRouteBuilder\b|\bRouteGroupBuilder\b|\[ApiController\]|:\s*Controller(?:Base)?\b|\[Http(?:Get|Post|Put|Patch|Delete)\b|\.Map(?:Get|Post|Put|Patch|Delete|Group)\(|\.Add(?:Controllers\w*|Mvc\w*|Routing|Authentication|JwtBearer|Authorization\w*)\(|\bConfigure<\w*(?:Json|Mvc)Options>/,
  places: besidePage,
  read: (tracer, module) => {
    readModules(tracer, module)
    readPage(tracer, module)
    read(tracer, module)
  },
  readAll: (tracer) => {
    readLonePages(tracer)
  },
  standsAt: pathBase,
  types: appTypes,
  calls: {
    'any.UsePathBase': usePathBase,
    CarterModule: ({ args }) => outside('CarterModule', { args }),
    ...each(
      'WebApplication.CreateBuilder WebApplication.CreateSlimBuilder WebApplication.CreateEmptyBuilder',
      ({ tracer }: Call) => {
        noteStarted(tracer)
        return outside('WebApplicationBuilder')
      },
    ),
    ...each('WebApplicationBuilder.Build WebApplication.Create', ({ tracer }: Call) =>
      routerValue('WebApplication', Routers.of(tracer).make(style, true)),
    ),
    ...appModules,
    ...endpoints,
    ...serviceBases,
    ...branches,
    ...versions,
    ...askedVersions,
    ...odata,
    ...pages,
    ...settings.calls,
    ...wholeRequests.calls,
    ...responses,
    ...signingIn,
    ...antiforgery,
    ...describedHeaders,
    ...configured,
    ...conventions,
    ...json,
    ...routeAttributes,
    ...results,
    ...madeResults,
    ...wrappers.calls,
    ...methodsOf(['Results', 'ControllerBase', 'Controller'], results),
    ...methodsOf(['TypedResults'], typedResults),
    'any.UseStartup': startWith,
    'any.UseMiddleware': (call) => {
      answersErrors.set(call.tracer, true)
      lookAtMiddleware(call)
      noteTeller(call)
      return call.self
    },
    // These only see what has failed, and keep nobody out.
    ...each('any.UseExceptionHandler any.AddExceptionHandler', ((call) => {
      answersErrors.set(call.tracer, true)
      noteTeller(call)
      return call.self
    }) as Native),
  },
  members: {
    ...settings.members,
    ...wholeRequests.members,
    ...middlewareMembers,
    ...userMembers,
    ...schemes.members,
    ...emptyResults,
    ...wrappers.members,
    ...serviceMembers,
    ...Object.fromEntries(
      'Get Post Put Patch Delete Head Options'
        .split(' ')
        .map((name) => [`HttpMethods.${name}`, () => text(name.toUpperCase())]),
    ),
  },
}
