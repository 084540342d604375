/*
 * Finds the routes of Nextcloud applications and describes the operation behind each. Routes come
 * from attributes on controller methods or from the lists in `routes.php`, and both ways end in
 * `add`, which builds the full path and registers the route. When such a route is read,
 * `readMethod` fills the contract with sign-in, headers and parameters, then calls the method and
 * turns what it returns into replies. The door found at the start is kept all along, since it
 * decides both the beginning of the path and whether data gets wrapped. Response classes travel as
 * outside values named `nextcloud.Response`, whose data `readMethod` unpacks.
 */
import { listOf, recordOf } from '../../../base/record'
import { type Mark, type Parameter, returnedIn } from '../../code'
import { methodsOf, type Native, type Tracing } from '../../program/natives'
import {
  allOf,
  itemsOf,
  type Located,
  type Module,
  membersOf,
  object,
  outside,
  plainTextOf,
  shaped,
  texts,
  unknown,
  type Value,
} from '../../program/values'
import { marksRefuse } from '../../sign-in/refusing'
import { binary, each, integer } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import { answerWith } from '../answered-value'
import type { Framework } from '../framework'
import { allMethods, Marks, methodOf } from '../marks'
import { braces } from '../path-styles'
import { replyToErrors } from '../replies'
import { type Reading, Routers } from '../routes'
import { statusOf } from '../status'

const style = braces(true)

/** Pages and what they ask stand below one beginning, what other programs ask below another one. */
type Door = 'pages' | 'programs'
const doors: Record<Door, string> = { pages: '/index.php', programs: '/ocs/v2.php' }

const about = 'appinfo/info.xml'

/** Applications stand below their names; what belongs to none is a part of the server itself. */
function placeOf({ program }: Tracing, path: string): string {
  // Cutting `appinfo/info.xml` off a settings file leaves the application's folder with its slash,
  // so `apps/mail/` doesn't claim a file in `apps/mailbox/`.
  const found = [...program.settings].filter(
    ([file]) => file.endsWith(about) && path.startsWith(file.slice(0, -about.length)),
  )
  // The longest path is the innermost application, which wins where one folder lies within
  // another.
  const [nearest] = found.sort(([one], [other]) => other.length - one.length)
  // The name comes from the `<id>` in the file, not from the folder. Without one, the path gets no
  // `/apps/` part.
  const name = /<id>\s*([\w-]+)\s*<\/id>/.exec(nearest?.[1] ?? '')?.[1]
  return name ? `/apps/${name}` : ''
}

/**
 * One route as an attribute or a list states it, before the beginnings of its path are put in
 * front.
 */
interface Said {
  door: Door
  method: string
  /**
   * It may start with a slash or not: `add` drops one and puts in its own.
   */
  url: string
  /** What stands in place of the name of the application. */
  root?: string | undefined
  /**
   * Patterns for the variables in the url, by their names.
   */
  rules?: Value | undefined
}

function add(
  tracer: Tracing,
  { path }: Module,
  said: Said,
  handler: Located<'function'> | undefined,
  line = 1,
) {
  const rules = membersOf(said.rules)
  // With the rule `\d+` for `id`, `/users/{id}` becomes `/users/{id<\d+>}`. A rule that contains
  // `>` would seem to end too early, so its variable stays bare.
  const url = said.url.replace(/\{(\w+)\}/g, (whole, name: string) => {
    const rule = plainTextOf(rules.get(name))
    return rule && !rule.includes('>') ? `{${name}<${rule}>}` : whole
  })
  // Module and line have to belong to the same file, so the handler's module goes with the
  // handler's line. Without a handler, the file that lists the route stands in.
  const module = handler?.scope.module ?? tracer.program.module(path)
  if (!module) return
  Routers.of(tracer)
    .make(style, true)
    .add({
      is: 'route',
      route: {
        method: said.method.toUpperCase(),
        path: `${doors[said.door]}${said.root ?? placeOf(tracer, path)}/${url.replace(/^\//, '')}`,
        module,
        line: handler?.code.line ?? line,
        handlers: [handler ?? unknown],
        // A route whose handler wasn't found is still listed, but with a gap where its sign-in
        // would be told.
        read: (reading) => {
          if (handler) readMethod(reading, handler, said.door)
          else reading.contract.gaps.add('auth-unknown')
        },
      },
    })
}

/** `#[ApiRoute(verb: 'GET', url: '/users')]`, `#[Route(Route::TYPE_API, verb: 'GET', url: '/users')]` */
function doorOf({ name, args }: Mark): Door | undefined {
  if (name === 'FrontpageRoute') return 'pages'
  if (name === 'ApiRoute') return 'programs'
  if (name !== 'Route') return undefined
  // The kind of a plain `Route` is one of its arguments. Searching them all as one text finds it
  // by position and by name alike.
  return JSON.stringify(args).includes('TYPE_API') ? 'programs' : 'pages'
}

function read(tracer: Tracing, module: Module): void {
  for (const type of module.types.values()) {
    // An abstract class can't be made, so it answers no request itself.
    if (type.code.abstract) continue
    for (const method of allMethods(tracer, type)) {
      // A method may stand in another module than the class at hand, so its marks are read from
      // where it is written.
      const marks = new Marks(tracer, method.scope.module, type.code)
      for (const mark of method.code.marks) {
        const door = doorOf(mark)
        const url = plainTextOf(marks.named(mark, 'url'))
        // A method may carry several marks, and each with a known door and a readable url becomes
        // a route of its own.
        if (!door || url === undefined) continue
        const root = plainTextOf(marks.named(mark, 'root'))
        const rules = marks.named(mark, 'requirements')
        // The class's module is handed over, not the method's: a method written elsewhere still
        // gets its path below the application of this class.
        add(
          tracer,
          module,
          { door, method: plainTextOf(marks.named(mark, 'verb')) ?? 'GET', url, root, rules },
          method,
        )
      }
    }
  }
}

/**
 * What one resource stands for: `'note' => ['url' => '/notes']` gives `GET /notes` for
 * `note#index`, `PUT /notes/{id}` for `note#update`, and so on.
 */
const ofThings: [action: string, method: string, rest: string][] = [
  ['index', 'GET', ''],
  ['show', 'GET', '/{id}'],
  ['create', 'POST', ''],
  ['update', 'PUT', '/{id}'],
  ['destroy', 'DELETE', '/{id}'],
]

/** `return ['routes' => [['name' => 'page#index', 'url' => '/', 'verb' => 'GET']], 'ocs' => […]]` */
function readAll(tracer: Tracing): void {
  const { program } = tracer
  for (const path of program.paths.filter((one) => /(?:^|\/)(?:appinfo|core)\/routes\.php$/.test(one))) {
    const module = program.module(path)
    if (!module) continue
    // `result` holds what the file returns, so the file has to run before it is read.
    tracer.run(module)
    const said = membersOf(module.result)
    for (const [key, door] of [
      ['routes', 'pages'],
      ['ocs', 'programs'],
    ] as const) {
      for (const one of itemsOf(said.get(key)).map(membersOf)) {
        const url = plainTextOf(one.get('url'))
        if (url === undefined) continue
        const method = plainTextOf(one.get('verb')) ?? 'GET'
        const root = plainTextOf(one.get('root'))
        // A name that leads nowhere gives no handler, yet the route is added all the same, since
        // the list states its url.
        const handler = handlerNamed(tracer, module, plainTextOf(one.get('name')) ?? '')
        add(tracer, module, { door, method, url, root, rules: one.get('requirements') }, handler)
      }
    }
    for (const [key, door] of [
      ['resources', 'pages'],
      ['ocs-resources', 'programs'],
    ] as const) {
      for (const [name, one] of membersOf(said.get(key))) {
        const url = plainTextOf(membersOf(one).get('url'))
        // Without a readable url there is nothing to append to, so the loop gets an empty list.
        for (const [action, method, rest] of url === undefined ? [] : ofThings) {
          const handler = handlerNamed(tracer, module, `${name}#${action}`)
          // A controller needn't have all five methods, so here a route is added only where its
          // method exists.
          if (handler) add(tracer, module, { door, method, url: `${url}${rest}` }, handler)
        }
      }
    }
  }
}

const inOneWord = (name: string) => name.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase())

/** `user_api#get_all` is `getAll` of `UserApiController`. */
function handlerNamed({ program }: Tracing, { path }: Module, name: string): Located<'function'> | undefined {
  const [owner = '', action = ''] = name.split('#').map(inOneWord)
  const type = `${owner.charAt(0).toUpperCase()}${owner.slice(1)}Controller`
  // `apps/mail/appinfo/routes.php` leaves `apps/mail/` and `core/routes.php` leaves `core/`. This
  // keeps a controller of the same name in another application from being taken.
  const home = path.replace(/(?:appinfo\/)?routes\.php$/, '')
  const found = program
    .defining('php', type)
    .filter((one) => one.path.startsWith(home))
    .flatMap((one) => one.types.get(type) ?? [])[0]
  // PHP doesn't tell method names apart by case, so neither does this.
  const code = found?.code.methods.find((one) => one.name.toLowerCase() === action.toLowerCase())
  return found && code && methodOf(code, found.code, found.module)
}

/**
 * Takes a piece of code, not a traced value. Both a list without items and an object without
 * entries count, as PHP writes the two alike.
 */
const isEmptyList = (one: unknown): boolean => {
  const { is, items, entries } = recordOf(one)
  return (is === 'list' && listOf(items).length === 0) || (is === 'object' && listOf(entries).length === 0)
}

/** Understood for itself. */
const saysOthers =
  /^(?:\w*Route|PublicPage|No(?:CSRF|Admin)Required|CORS|UseSession|OpenAPI|\w*RateLimit|BruteForceProtection)$/

function readMethod(reading: Reading, handler: Located<'function'>, door: Door): void {
  const { contract, tracer } = reading
  const { code, scope } = handler
  // Anonymous requests are refused, unless a method is marked as public.
  if (!code.marks.some(({ name }) => name === 'PublicPage')) contract.signedIn('basicAuth')
  else if (
    marksRefuse(
      tracer,
      code.marks.filter(({ name }) => !saysOthers.test(name)),
      scope.module,
    )
  )
    contract.gaps.add('auth-unknown')
  // Pages send a token against forgery instead; this header does for all.
  if (!code.marks.some(({ name }) => name === 'NoCSRFRequired')) {
    const token = contract.header.get('OCS-APIRequest')
    token.schema = texts
    token.required = true
  }
  const args = code.parameters.map((parameter) => argumentFor(reading, parameter, scope.module))
  // Emptied right before the call, so that errors left from another method don't count as replies
  // of this one.
  tracer.thrown = []
  const value = tracer.call(handler, args, scope.module)
  contract.isFollowed = true
  const answer = answerWith(contract)
  const isSilent = code.returns?.is === 'named' && code.returns.name === 'void'
  // A method that returns nothing still answers with 200, unless the call itself has already noted
  // a reply.
  if (isSilent && contract.replies.length === 0) contract.reply({ status: '200' })
  // `return [];` answers with that.
  const givesNothing = returnedIn(code.body).some(isEmptyList)
  // A method may return different things on different paths, and each of them gets its reply.
  for (const given of isSilent ? [] : allOf(value)) {
    // A list without items is told as empty only if the code has a literal `return []`; otherwise
    // it goes on like other values.
    const isNone = given.is === 'list' && given.items.length === 0 && givesNothing
    const one: Value = isNone ? { ...given, isEmpty: true } : responseOf(tracer, given)
    if (one.is !== 'outside' || one.path !== 'nextcloud.Response') {
      answer(one)
      continue
    }
    // The cast holds because `answerOf` is what builds values of this path, with a `Made` as their
    // data.
    const { status, value, mediaType, isData } = one.data as Made
    // `new DataResponse(['id' => 1])` is sent as `{"ocs": {"meta": …, "data": {"id": 1}}}` to
    // programs but plainly to pages. A `JSONResponse` is never wrapped.
    const isWrapped = isData && door === 'programs'
    const meta = shaped({ type: 'object' })
    const body = isWrapped
      ? object([
          [
            'ocs',
            object([
              ['meta', meta],
              ['data', value ?? unknown],
            ]),
          ],
        ])
      : value
    // A 204 has no body, so even a wrapped value is left out there.
    contract.reply({ status, ...(body && status !== '204' && { value: body, mediaType }) })
  }
  replyToErrors(reading)
}

/** `class PageResponse extends TemplateResponse` answers as what it builds on. */
function responseOf(tracer: Tracing, given: Value, depth = 0): Value {
  const typed = given.is === 'instance' ? given.typed : given.is === 'object' ? given.type : undefined
  const meaning = typed && tracer.meanings.of(typed)
  // What isn't an instance of a class of the program is given back as it came. The limit on depth
  // ends the climb when classes name each other as bases.
  if (meaning?.is !== 'defined' || depth > 8) return given
  for (const type of meaning.code.bases) {
    // A base is resolved in the module that declares the class, where its imports apply.
    const of = tracer.meanings.of({ type, module: meaning.module })
    if (of.is === 'foreign' && of.name.endsWith('Response'))
      return /Template/.test(of.name)
        ? page
        : answerOf({ status: '200', value: unknown, mediaType: 'application/json' })
    // A base that settles nothing itself is climbed in turn: `PageResponse` on `BaseResponse` on
    // `TemplateResponse` ends as a page.
    const above = responseOf(tracer, { is: 'instance', typed: { type, module: meaning.module } }, depth + 1)
    if (above.is === 'outside') return above
  }
  return given
}

/** All arguments come by their names, wherever they stand in a request. */
function argumentFor(
  { contract, tracer, path }: Reading,
  { name, type, value, optional }: Parameter,
  module: Module,
): Value {
  // For `/users/{id}`, `$id` is taken from the path, while `$limit` comes from the query of a GET
  // or the JSON body of a POST.
  const isInPath = path.includes(`{${name}}`)
  const holder = isInPath
    ? contract.path
    : /^(?:POST|PUT|PATCH)$/.test(contract.method)
      ? contract.bodyAs('application/json')
      : contract.query
  const input = holder.get(name)
  if (type) input.schema = schemasOf(tracer).ofType({ type, module })
  // `int $page` is required, but `?int $page` and `$page = 1` aren't. For a variable in the path
  // this is left untouched.
  if (!isInPath) input.required = !value && !optional && type?.is !== 'nullable'
  return { is: 'input', input }
}

interface Made {
  status: string
  value?: Value
  /**
   * Empty for answers without a body.
   */
  mediaType: string
  /** It is put into what all answers to programs look like. */
  isData?: boolean
}

const made =
  (mediaType: string, isData = false): Native =>
  ({ args, named }) => {
    // Arguments by name win over those by position. `new DataResponse($data, 404)` answers with
    // 404, and a status that is missing or can't be read counts as 200.
    const value = named.get('data') ?? args[0]
    const status = statusOf(named.get('statusCode') ?? named.get('status') ?? args[1]) ?? '200'
    return answerOf({ status, mediaType, isData, ...(value && { value }) })
  }

const answerOf = (data: Made): Value => outside('nextcloud.Response', { data })

/**
 * Made once while the module loads, so `answerOf` has to stand above it.
 */
const page = answerOf({ status: '200', value: shaped({ type: 'string' }), mediaType: 'text/html' })

/** `$this->request->getParam('page')`, whatever part of the request it is in. */
const parameter: Native = ({ tracer: { contract }, args }) => {
  const name = plainTextOf(args[0])
  if (name === undefined) return undefined
  // A variable of the path wins; other names are looked up by method, as for a handler's
  // parameters.
  if (contract.path.members.has(name)) return { is: 'input', input: contract.path.get(name) }
  const hasBody = /^(?:POST|PUT|PATCH)$/.test(contract.method)
  return { is: 'input', input: (hasBody ? contract.bodyAs('application/json') : contract.query).get(name) }
}

/** A service, or what controllers have from their base: `$this->request` */
const requests = ['IRequest', 'request']

/** Applications for a server of files and groups. */
export const nextcloud: Framework = {
  style,
  uses: /\bOCP\\AppFramework\\(?:\w*Controller|Http\\Attribute\\\w*Route)\b/,
  isMarked: true,
  read,
  readAll,
  members: each('Entity.id', () => shaped(integer)),
  calls: {
    ...methodsOf(requests, {
      getParam: parameter,
      getHeader: ({ tracer, args }) => {
        const name = plainTextOf(args[0])
        return name === undefined ? undefined : { is: 'input', input: tracer.contract.header.get(name) }
      },
      getUploadedFile: ({ tracer, args }) => {
        // Asking for a file is what makes the body a form with parts. A name that can't be read is
        // told as `file`.
        tracer.contract.bodyAs('multipart/form-data').get(plainTextOf(args[0]) ?? 'file').schema = binary
        return unknown
      },
    }),
    DataResponse: made('application/json', true),
    JSONResponse: made('application/json'),
    ...each('TemplateResponse PublicTemplateResponse', () => page),
    ...each(
      'FileDisplayResponse DataDownloadResponse DataDisplayResponse StreamResponse DownloadResponse',
      () => answerOf({ status: '200', value: shaped(binary), mediaType: 'application/octet-stream' }),
    ),
    RedirectResponse: () => answerOf({ status: '303', mediaType: '' }),
    NotFoundResponse: () => answerOf({ status: '404', mediaType: '' }),
  },
}
