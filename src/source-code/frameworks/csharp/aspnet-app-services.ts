/*
 * Turns service classes without routes of their own into routes. `readAppService` takes a class
 * either by the folder and name that conventional controllers go by or as a dynamic service, and
 * both give the same `Service` shape. Its methods become routes with verb and path drawn from
 * their names, and then come those that a `CrudAppService` or `ReadOnlyAppService` base brings
 * along. Each route carries a `read` that fills the contract with tag, sign-in, input and replies.
 */
import { type FunctionCode, named, type Type, type TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { type Module, outside, type Value } from '../../program/values'
import { dashed } from '../dashed'
import { Marks, methodsOfType } from '../marks'
import type { Reading } from '../routes'
import { noteNothing } from './aspnet-app-modules'
import { routerFor } from './aspnet-branches'
import { dynamicServiceOf } from './aspnet-dynamic-services'
import { readHandler } from './aspnet-handlers'
import { writeFor } from './aspnet-json'
import { verbs } from './aspnet-marks'
import { argumentFor } from './aspnet-parameters'
import { authorizedBy } from './aspnet-schemes'
import { noteSignIn } from './aspnet-sign-in'

// `options.ConventionalControllers.Create(typeof(ShopModule).Assembly)` makes a controller of each service of an
// application: its name and those of its methods say what they answer.

interface Placed {
  /** The services below it are meant. */
  folder: string
  start: string
}

/**
 * `RootPath` has to follow within 400 characters and before the next semicolon, so that of a later
 * statement isn't taken for this one. Where there is none, the root is `app`.
 */
const creates =
  /ConventionalControllers\s*\.\s*Create\(\s*typeof\((\w+)\)\.Assembly(?:[^;]{0,400}?RootPath\s*=\s*"([^"]*)")?/g

/**
 * The folder is that of the file defining the named class: `src/Shop/ShopModule.cs` gives
 * `src/Shop/`, and services anywhere below it belong to it.
 */
const placesOf = once(({ program }: Tracing): Placed[] => {
  const places = program.paths
    .filter((path) => path.endsWith('.cs') && /Module\w*\.cs$|Startup|Program/.test(path))
    .flatMap((path) => [...program.excerpt(path, 1, Number.POSITIVE_INFINITY).matchAll(creates)])
    .flatMap(([, name, root = 'app']) =>
      program.defining('csharp', name!).map(({ path }) => ({
        folder: path.slice(0, path.lastIndexOf('/') + 1),
        start: `/api/${root}`,
      })),
    )
  return places
})

const prefixes: Record<string, RegExp> = {
  GET: /^Get(?:List|All)?/,
  PUT: /^(?:Put|Update)/,
  DELETE: /^(?:Delete|Remove)/,
  PATCH: /^Patch/,
  POST: /^(?:Create|Add|Insert|Post)/,
}

/** `GetPhonesAsync(Guid id)` answers `GET {id}/phones`. */
function addressOf({ name, parameters, marks }: Pick<FunctionCode, 'name' | 'parameters' | 'marks'>): {
  verb: string
  path: string
} {
  // A verb from a mark wins over the name. The prefix is then cut only if it fits that verb:
  // `GetPhones` marked as a POST keeps its whole name in the path.
  const said = marks.map((mark) => verbs[mark.name]).find(Boolean)
  const verb = said ?? Object.keys(prefixes).find((one) => prefixes[one]!.test(name)) ?? 'POST'
  const action = dashed(name.replace(/Async$/, '').replace(prefixes[verb] ?? '', ''))
  // The plain `id` doesn't end in a capital `Id`, so it isn't counted twice.
  // `DeletePhoneAsync(Guid id, Guid phoneId)` gives `DELETE /{id}/phone/{phoneId}`; with two such
  // names beside `id`, neither goes into the path.
  const ids = parameters.map((one) => one.name).filter((one) => one.endsWith('Id'))
  const parts = [
    parameters.some((one) => one.name === 'id') && '/{id}',
    action && `/${action}`,
    ids.length === 1 && `/{${ids[0]}}`,
  ]
  return { verb, path: parts.filter(Boolean).join('') }
}

/**
 * Looks for the word `false` anywhere in the arguments, so `[RemoteService(false)]` and a named
 * argument set to false both hide.
 */
const isHidden = (marks: FunctionCode['marks']) =>
  marks.some(({ name, args }) => name === 'RemoteService' && /false/.test(JSON.stringify(args)))

interface Inherited {
  name: string
  verb: string
  path: string
  /**
   * What is sent as JSON; `asked` is read as a parameter instead.
   */
  body?: Type | undefined
  /** What a list is asked for with. */
  asked?: Type | undefined
  answer?: Type | undefined
}

/** `class BookAppService : CrudAppService<Book, BookDto, Guid, ListInput, CreateInput, UpdateInput>` */
function inheritedBy({ bases }: TypeCode): Inherited[] {
  const base = bases.find((one) => one.is === 'named' && /^(?:Crud|ReadOnly)AppService$/.test(one.name))
  if (base?.is !== 'named') return []
  const isKey = (type: Type | undefined) =>
    type?.is === 'named' && /^(?:Guid|int|long|string)$/.test(type.name)
  // Lists may hold something else than what is shown of one: `CrudAppService<Book, BookDto, BookRowDto, Guid, …>`
  const [, answer, ...more] = base.of
  // The key type tells the two forms apart: if it stands one place later than usual, the type
  // before it is that of the rows.
  const hasRows = !isKey(more[0]) && isKey(more[1])
  // The key itself is skipped. Missing types fall back in a chain: `CrudAppService<Book, BookDto,
  // Guid>` takes `BookDto` for creating, and updating takes what creating does.
  const [row, [, input, create = answer, update = create]] = hasRows
    ? [more[0], more.slice(1)]
    : [answer, more]
  // Only a name, with no declaration behind it; its fields are those in `aspnet-app-types.ts`, as
  // for `PagedResultDto` below.
  const asked = input ?? named('PagedAndSortedResultRequestDto')
  const reads = [
    { name: 'GetAsync', verb: 'GET', path: '/{id}', answer },
    { name: 'GetListAsync', verb: 'GET', path: '', asked, answer: row && named('PagedResultDto', [row]) },
  ]
  const writes = [
    { name: 'CreateAsync', verb: 'POST', path: '', body: create, answer },
    { name: 'UpdateAsync', verb: 'PUT', path: '/{id}', body: update, answer },
    { name: 'DeleteAsync', verb: 'DELETE', path: '/{id}' },
  ]
  return base.name === 'CrudAppService' ? [...reads, ...writes] : reads
}

export interface Service {
  name: string
  start: string
  addressOf(method: FunctionCode): { verb: string; path: string }
  isHidden(marks: FunctionCode['marks']): boolean
  inherited: Inherited[]
}

function appServiceOf(tracer: Tracing, code: TypeCode, module: Module): Service | undefined {
  if (!/(?:App|Application)Service$/.test(code.name)) return undefined
  // The first place whose folder holds the file wins, so a class outside all of them is no service
  // by convention.
  const place = placesOf(tracer).find(({ folder }) => module.path.startsWith(folder))
  if (!place || isHidden(code.marks)) return undefined
  const name = code.name.replace(/(?:App|Application)Service$/, '')
  return {
    name,
    start: `${place.start}/${dashed(name)}`,
    addressOf,
    isHidden,
    inherited: inheritedBy(code),
  }
}

/** Whether a class is such a service; then its methods are added. */
export function readAppService(tracer: Tracing, code: TypeCode, module: Module): boolean {
  if (code.abstract || code.sort !== 'class' || new Marks(tracer, module).find(code, 'Route')) return false
  const service = appServiceOf(tracer, code, module) ?? dynamicServiceOf(tracer, code, module)
  if (!service) return false
  const { name, start, addressOf, isHidden } = service
  // `appServiceOf` has turned hidden classes away already, so this meets those of
  // `dynamicServiceOf`: such a class counts as read but gets no routes.
  if (isHidden(code.marks)) return true
  const router = routerFor('controllers', { tracer })
  const add = (
    { marks, line }: Pick<FunctionCode, 'marks' | 'line'>,
    method: string,
    path: string,
    handlers: Value[],
    read: (reading: Reading) => void,
  ) => {
    // A mark on the class holds for each of its methods, too.
    const says = (mark: string) => [...marks, ...code.marks].some((one) => one.name === mark)
    router.add({
      is: 'route',
      route: {
        method,
        path: `${start}${path}`,
        module,
        line,
        handlers,
        read: (reading) => {
          reading.contract.tags = [name]
          writeFor(tracer, module, 'controllers')
          const authorized = authorizedBy(tracer, module, [...marks, ...code.marks])
          noteSignIn(reading, { authorized, isOpen: says('AllowAnonymous') })
          read(reading)
        },
      },
    })
  }
  for (const handler of methodsOfType(tracer, code, module)) {
    const method = handler.code
    if (!method.exported || method.fixed || isHidden(method.marks) || method.name === 'constructor') continue
    const { verb, path } = addressOf(method)
    // `noteNothing` has to come after `readHandler`, since it changes replies that reading the
    // handler has noted.
    add(method, verb, path, [handler], (reading) => {
      readHandler(reading, handler, 'either')
      noteNothing(reading.contract)
    })
  }
  // A method that the class writes itself replaces the inherited one of that name. This holds for
  // hidden ones as well: a `DeleteAsync` marked `[RemoteService(false)]` leaves no route for
  // deleting.
  const names = new Set(code.methods.map((one) => one.name))
  for (const { name: action, verb, path, body, asked, answer } of service.inherited) {
    if (names.has(action)) continue
    // No method stands in the code for these, so the route points to the line of the class, and
    // only the marks of the class decide on sign-in.
    add({ marks: [], line: code.line }, verb, path, [outside('CrudAppService')], (reading) => {
      const { contract } = reading
      const input = { name: 'input', marks: [], ...(asked && { type: asked }) }
      if (asked) argumentFor(reading, new Marks(tracer, module), input, { scope: module.scope }, 'either')
      if (body) contract.bodyAs('application/json').typed = { type: body, module }
      // `DeleteAsync` has no answer and so replies 204.
      if (answer) contract.reply({ typed: { type: answer, module }, mediaType: 'application/json' })
      else contract.reply({ status: '204' })
      contract.isFollowed = true
    })
  }
  return true
}
