/*
 * Finds the routes of a program built on Symfony and reads what their handlers answer. `read`
 * takes the classes of one module and adds a route for each combination of mark, prefix, path and
 * method, while `readAll` adds the routes that settings files name. Both store a `read` callback
 * with the route, and for a handler found in the program it leads to `readMethod`, which calls the
 * handler through the tracer and notes guards, inputs and replies on the contract. The natives
 * under `calls` and `members` of `symfony` answer for the framework during such calls. `prepare`
 * collects the settings made in code.
 */
import type { FunctionCode, Mark, TypeCode } from '../../code'
import type { Reply } from '../../program/contract'
import type { Native, Tracing } from '../../program/natives'
import { moduleOf } from '../../program/program'
import {
  allOf,
  hasHole,
  type Located,
  type Module,
  membersOf,
  object,
  oneOf,
  outside,
  plainTextOf,
  text,
  texts,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import type { Framework } from '../framework'
import { allMethods, Marks, methodOf } from '../marks'
import { braces, type PathStyle } from '../path-styles'
import { replyToErrors } from '../replies'
import { joinPaths, type Reading, type Route, Routers } from '../routes'
import { notePhpDocumented } from './documented'
import { noteHandedOn, watchRequest } from './handed-on'
import { addDescribed, addResources, entityRouter, operationCalls } from './symfony-api-platform'
import { argumentCalls, argumentFor, noteFetched, variablesIn } from './symfony-arguments'
import { collectionCalls } from './symfony-collections'
import { configuratorCalls, readConfigured } from './symfony-configurator'
import { routeFiles } from './symfony-files'
import { formCalls } from './symfony-forms'
import { folderOfFrontController, folderOfProgram } from './symfony-front-controllers'
import { noteGuards, noteSettings } from './symfony-guards'
import { methodOfLogin, noteLogin } from './symfony-logins'
import { withParameters } from './symfony-parameters'
import { repositoryCalls } from './symfony-repositories'
import { requestCalls, requestMembers, variablesNow } from './symfony-requests'
import { answerReturned, isMostlyUntold, responseCalls, responseMembers } from './symfony-responses'
import { readSecurityCode, securityCalls } from './symfony-security-code'
import { normalizedTypes, serializerKeys } from './symfony-serializer'

/** `/orders/{number:order}`: the variable is called `number`, and what it leads to is handed over as `order`. */
const style: PathStyle = {
  isStrict: true,
  // The lookbehind leaves the name in place, so `/orders/{number:order}` is handed to `braces` as
  // `/orders/{number}`. A dotted target such as `:order.id` goes as well.
  forms: (path) => braces(true).forms(path.replace(/(?<=\{!?\w+):[\w.]+/g, '')),
}

/** The settings name the folders of controllers, and may put a path before them, or several. */
function prefixesFor(tracer: Tracing, { path }: Module): string[] {
  // The slash before both makes a folder match from the start of a name: `/src/Controller` is not
  // found in `/mysrc/Controller`.
  const found = routeFiles(tracer).folders.filter(
    ({ type, folder }) => /^(?:attribute|annotation)s?$/.test(type) && isWithin(`/${path}`, `/${folder}`),
  )
  // The import that names the nearest folder applies to these controllers.
  const length = Math.max(...found.map(({ folder }) => folder.length))
  // If nothing was found, `Math.max` of no values is minus infinity, the filter has nothing to
  // keep, and the result falls back to a single empty prefix.
  const nearest = found.filter(({ folder }) => folder.length === length)
  // Several imports of the same folder may have different prefixes, and each of them gives its own
  // routes; equal ones count once.
  return nearest.length > 0 ? [...new Set(nearest.map(({ prefix }) => prefix))] : ['']
}

// `../src/Modules/*/Controller`
function isWithin(path: string, folder: string): boolean {
  if (!folder.includes('*')) return path.includes(folder)
  const parts = folder.split(/\*+/).map((one) => one.replace(/\W/g, '\\$&'))
  return new RegExp(parts.join('[^/]*')).test(path)
}

/** `App\\Controller\\PingController::ping`, a class that can be called, or `ShopBundle:Cart:show` */
function controllerNamed(
  { program }: Tracing,
  said: string,
): [Located<'type'>, Located<'function'>] | undefined {
  // `ShopBundle:Cart:show` gives `Shop`, `Cart` and `show`, which lead to `CartController` and
  // `showAction`. A name with `::` can't match, as the middle piece may not be empty.
  const [, bundle, short, action] = /^(\w+?)(?:Bundle)?:([\w\\/]+):(\w+)$/.exec(said) ?? []
  // One colon or two may stand before the method; without a method, `__invoke` is meant.
  const [, whole = '', own = '__invoke'] = /^([\w\\]+?)(?:::?(\w+))?$/.exec(said) ?? []
  const parts = (bundle ? `${short}Controller` : whole).split(/[\\/]/)
  // Takes the class name off the end, so that `parts` holds only the namespace for `isMeant`
  // below.
  const name = parts.pop()!
  const isMeant = ({ code }: Module) =>
    bundle
      ? code.space.replaceAll('\\', '').includes(bundle)
      : code.space === parts.join('\\').replace(/^\\/, '')
  const homes = program.defining('php', name)
  // If no namespace fits, the first class of that name is taken.
  const type = (homes.find(isMeant) ?? homes[0])?.types.get(name)
  const code = type?.code.methods.find((one) => one.name === (bundle ? `${action}Action` : own))
  return type && code ? [type, methodOf(code, type.code, type.module)] : undefined
}

/** Controllers of the framework itself lead elsewhere, or show a page. */
function usualAnswer(said: string, isMoved: boolean): Partial<Reply> | undefined {
  if (/\bRedirectController\b/.test(said)) return { status: isMoved ? '301' : '302' }
  return /\bTemplateController\b/.test(said)
    ? { schema: { type: 'string' }, mediaType: 'text/html' }
    : undefined
}

/** What answers, and what its code says of it; of services that are only known by name there is no more to say. */
function handlerNamed(
  tracer: Tracing,
  said: string,
  name?: string,
  isMoved = false,
): Pick<Route, 'handlers' | 'read'> {
  const [type, handler] = controllerNamed(tracer, said) ?? []
  return {
    handlers: [handler ?? unknown],
    // Runs when the route is read, not when it is found. A handler known by its code leaves the
    // login to `readMethod`, which asks `noteLogin` itself; asking here too would note it twice.
    read: (reading) => {
      const usual = usualAnswer(said, isMoved)
      if (usual) reading.contract.reply(usual)
      if (!(type && handler) && noteLogin(reading, name)) return
      if (type && handler) readMethod(reading, new Marks(tracer, type.module), type.code, handler, name)
      else {
        noteSettings(reading, name)
        // A handler without code leaves a guard behind, which tells whether the framework is known
        // to answer or nothing is known.
        reading.contract.guards.push({ does: usual ? 'answers' : 'unknown' })
      }
    },
  }
}

function readAll(tracer: Tracing): void {
  addDescribed(tracer, style)
  const router = Routers.of(tracer).make(style, true)
  // The router of entities is added here only if nothing has placed it elsewhere.
  if (!Routers.of(tracer).isPlaced(entityRouter(tracer, style)))
    router.add({ is: 'router', path: '', router: entityRouter(tracer, style) })
  for (const { name, path, controller, methods, rules, file, line, isMoved } of routeFiles(tracer).routes) {
    // Made once per route, so all its methods share the same handlers and the same `read`.
    const answer = handlerNamed(tracer, controller, name, isMoved)
    const handler = oneOf(answer.handlers[0])
    const own = handler.is === 'function' ? handler : undefined
    const place = withRules(
      tracer,
      withParameters(tracer, path),
      object(Object.entries(rules).map(([key, rule]) => [key, text(rule)])),
    )
    // A lone star stands for any method; a login on this path may narrow it to one.
    const isAny = methods.length === 1 && methods[0] === '*'
    for (const method of isAny ? [methodOfLogin(tracer, path, name) ?? '*'] : methods) {
      // A handler found in the program gives its own module and line. Otherwise the route points
      // to the line in the settings file, with an empty module made for that file.
      router.add({
        is: 'route',
        route: {
          method: method.toUpperCase(),
          path: place,
          module: own?.scope.module ?? moduleOf(file, 'php', { space: '', imports: [], body: [] }),
          line: own?.code.line ?? line,
          ...answer,
        },
      })
    }
  }
}

/** `#[Route]`, whatever the file calls it, and those of another package that name their method: `#[Rest\\Get('/users')]`. */
function routeMarks({ code }: Module): ReadonlyMap<string, string | undefined> {
  // The file may import `Route` under another name, so the local names are what marks are looked
  // up by. The value in the map is the method that the mark itself stands for, or undefined where
  // the mark has to say it.
  const imported = code.imports.filter((one) => one.imported === 'Route')
  const hasVerbs = code.imports.some(({ from }) => from.startsWith('FOS\\RestBundle\\Controller'))
  const verbs = hasVerbs ? ['Get', 'Post', 'Put', 'Patch', 'Delete'] : []
  return new Map([
    ['Route', undefined],
    ...imported.map(({ local }) => [local, undefined] as const),
    ...verbs.map((one) => [one, one.toUpperCase()] as const),
  ])
}

function read(tracer: Tracing, module: Module): void {
  addResources(tracer, module, style)
  const names = routeMarks(module)
  for (const type of module.types.values()) {
    const { code } = type
    // What stands in a class that others build on belongs to each of them.
    if (code.abstract) continue
    const marks = new Marks(tracer, module, code)
    const around = marks.find(code, ...names.keys())
    const prefixes = prefixesFor(tracer, module)
    const router = Routers.of(tracer).make(style, true)
    for (const method of allMethods(tracer, type)) {
      const home = method.scope.module
      // An inherited method may come from another file with other imports, so its marks are looked
      // up by the names of that file.
      const own = home === module ? names : routeMarks(home)
      for (const mark of marks.all(method.code, ...own.keys()))
        addRoute(method, mark, around, own.get(mark.name))
    }
    // A class that can be called has its route above itself.
    const invoked = allMethods(tracer, type).find((one) => one.code.name === '__invoke')
    // If `__invoke` has a route of its own, the loop above has added it. The mark of the class is
    // passed as `mark` and not as `outer`, or its path would be joined to itself.
    if (around && invoked && !marks.find(invoked.code, ...names.keys())) addRoute(invoked, around, undefined)

    function addRoute(
      handler: Located<'function'>,
      mark: Mark,
      outer: Mark | undefined,
      verb?: string | undefined,
    ): void {
      const { module: home } = handler.scope
      // The class in which the method is written, which may be a parent of `code`; the values in
      // its marks are read from there.
      const owner = [...home.types.values()].find((one) => one.code.methods.includes(handler.code))
      const at = owner?.code === code ? marks : new Marks(tracer, home, owner?.code)
      // The route's own methods win, then a separate `Method` mark, then those above the class.
      const own =
        at.named(mark, 'methods') ??
        at.value(at.find(handler.code, 'Method')) ??
        (outer && marks.named(outer, 'methods'))
      // A method is a plain text or a constant: `Request::METHOD_POST` gives `POST`. What is
      // neither is dropped.
      const said = (own?.is === 'list' ? own.items : allOf(own)).flatMap(
        (one) =>
          plainTextOf(one) ??
          (one.is === 'outside' ? /METHOD_([A-Z]+)$/.exec(one.path)?.[1] : undefined) ??
          [],
      )
      const methods = verb ? [verb] : said
      // `#[Route('/preview', env: 'dev')]`
      if (/^(?:dev|test)$/.test(plainTextOf(at.named(mark, 'env')) ?? '')) return
      // Variables with a default, from the mark or from a parameter of the handler; `withUsual`
      // makes the last one optional.
      const usual = [
        ...membersOf(at.named(mark, 'defaults')).keys(),
        ...handler.code.parameters.flatMap(({ name, value }) => (value ? name : [])),
      ]
      const starts = outer ? marks.paths(outer, 'path') : ['']
      const name = nameOf(type, handler.code, textNamed(marks, outer), textNamed(at, mark))
      const folder = folderOfFrontController(tracer, name)
      const ends = at.paths(mark, 'path')
      // Equally many paths above class and method belong together by position: `/en`, `/de` with
      // `/cart`, `/korb` give `/en/cart` and `/de/korb`, not four paths. Otherwise every start is
      // combined with every end.
      const isPaired = starts.length > 1 && starts.length === ends.length
      const places = ends.flatMap((end, index) =>
        (isPaired ? [starts[index]!] : starts).map((start) => joinPaths(folder, glued(start, end))),
      )
      for (const path of prefixes.flatMap((prefix) => places.map((one) => joinPaths(prefix, one)))) {
        // No method said means that all are accepted.
        for (const one of methods.length > 0 ? methods : ['*']) {
          // The order of the wrappers matters. `withUsual` only knows a bare `{page}`, so it goes
          // before the rules. The method's requirements go in before those of the class, and a
          // variable that already has a rule no longer matches, so the method wins.
          router.add({
            is: 'route',
            route: {
              method: one.toUpperCase(),
              path: withRules(
                tracer,
                withRules(
                  tracer,
                  withUsual(withParameters(tracer, path), usual),
                  at.named(mark, 'requirements'),
                ),
                outer && marks.named(outer, 'requirements'),
              ),
              module: handler.scope.module,
              line: handler.code.line,
              handlers: [handler],
              read: (reading) => readMethod(reading, at, code, handler, name),
            },
          })
        }
      }
    }
  }
}

/**
 * Undefined where no name is given, which lets the defaults of `nameOf` apply.
 */
const textNamed = (marks: Marks, mark: Mark | undefined) => plainTextOf(marks.named(mark, 'name'))

/** What a route is called, which has the names of its class and method if it says none: `app_order_show`. */
function nameOf(
  { code, module }: Located<'type'>,
  { name }: FunctionCode,
  start = '',
  own = [module.code.space.replaceAll('\\', '_'), code.name, name === '__invoke' ? [] : name]
    .flat()
    .join('_')
    .toLowerCase()
    .replace(/(?:bundle|controller)_/g, '_')
    .replace(/action$/, '')
    .replaceAll('__', '_'),
): string {
  // `App\Controller`, `OrderController` and `showAction` become
  // `app_controller_ordercontroller_showaction`, then `app__order_showaction`, and at last
  // `app_order_show`. The double underscores must go last, as the step before creates them.
  return start + own
}

/** What stands above a class is written right before: `/users` and `.{_format}`. */
const glued = (start: string, end: string): string =>
  /^[^/\u0001]/.test(end) ? start + end : joinPaths(start, end)

/** The last variable may be left out where something stands for it. */
const withUsual = (path: string, usual: readonly string[]): string =>
  path.replace(/\{(\w+)\}$/, (whole, name: string) => (usual.includes(name) ? `{${name}?}` : whole))

/** What the framework calls some of them: `Requirement::DIGITS` */
const patterns = {
  DIGITS: '\\d+',
  POSITIVE_INT: '[1-9][0-9]*',
  ASCII_SLUG: '[A-Za-z0-9]+(?:-[A-Za-z0-9]+)*',
  CATCH_ALL: '.+',
  DATE_YMD: '[0-9]{4}-[0-9]{2}-[0-9]{2}',
  ULID: '[0-7][0-9A-HJKMNP-TV-Z]{25}',
  UID_BASE32: '[0-7][0-9A-HJKMNP-TV-Z]{25}',
  UUID: '[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}',
}

/** `requirements: ['id' => '\d+']` says of a variable what may also stand in the path. */
const withRules = (tracer: Tracing, path: string, rules: Value | undefined): string =>
  path.replace(/\{(!?\w+)((?::[\w.]+)?)(\??)\}/g, (whole, name: string, to: string, rest: string) => {
    // A rule that still has a hole after its parameters are filled in is left out, as is an empty
    // one. With `\d+`, `{page?}` becomes `{page<\d+>?}`.
    const rule = withParameters(tracer, plainTextOf(membersOf(rules).get(name)) ?? '')
    return rule && !hasHole(rule) ? `{${name}${to}<${rule}>${rest}}` : whole
  })

/** Understood for itself. */
const saysPlace = /^(?:Route|IsGranted|Security|Cache|Template|AsController|(?:OA|Nelmio|SWG)\b.*)$/

function readMethod(
  reading: Reading,
  marks: Marks,
  type: TypeCode,
  handler: Located<'function'>,
  name?: string,
): void {
  const { contract, tracer } = reading
  const { code } = handler
  const asking = [code, type].flatMap((one) => marks.all(one, 'IsGranted', 'Security'))
  // Marks that are neither guards handled above nor known to be harmless are handed to
  // `noteGuards` as they are.
  const others = [...type.marks, ...code.marks].filter(({ name }) => !saysPlace.test(name))
  const login = noteLogin(reading, name)
  // The login answers in place of the handler, so its code is not followed. Any other login found
  // only replaces the guards.
  if (login === 'answers') return
  if (!login) noteGuards(reading, marks, asking, others, handler, name)
  const variables = variablesIn(reading.route.path)
  variablesNow.set(tracer, variables)
  noteFetched(reading, marks, code, handler.scope.module)
  const args = code.parameters.map((parameter) =>
    argumentFor(reading, marks, parameter, handler.scope.module),
  )
  // Counts the replies noted before the handler is called. If the call adds none and throws
  // nothing, those alone would look like the whole answer, so a `200` is added further down.
  const { length: lacking } = contract.replies
  // The list belongs to the tracer, and what an earlier handler threw must not count for this one.
  tracer.thrown = []
  // Has to stand before the call, with `noteHandedOn` after it, so that the use of the request in
  // between is seen.
  watchRequest(contract, 'symfony.Request')
  const value = tracer.call(handler, args, handler.scope.module)
  contract.isFollowed = true
  noteHandedOn(contract)
  answerReturned(reading, value, marks, code.marks)
  if (isMostlyUntold(value)) contract.gaps.add('response-unknown')
  const isFollowed = tracer.thrown.length > 0 || contract.replies.length > lacking
  replyToErrors(reading)
  // That an entity may not be there is not all that is answered, though the rest couldn't be followed.
  if (lacking > 0 && !isFollowed) contract.reply({ status: '200' })
  // What a form sends is text.
  const isForm = contract.replies.every(
    ({ status, mediaType }) => !status.startsWith('2') || mediaType === 'text/html',
  )
  // Replies other than 2xx don't matter here, and a contract with no replies counts as a form too.
  // Inputs whose schema is already known keep it.
  for (const input of isForm ? contract.body.members.values() : []) if (input.isUntold) input.schema = texts
  notePhpDocumented(reading, handler)
}

/**
 * Gives an object that carries only a status, in the same shape as `HttpException` below.
 */
const fail =
  (status: string): Native =>
  () => ({ is: 'object', members: new Map<string, Value>([['status', { is: 'text', text: status }]]) })

/** `return $this->forward('App\\Controller\\OrderController::show', ['id' => $id])`: another handler answers. */
const forward: Native = ({ tracer, args: [said, given], module }) => {
  const [, handler] = controllerNamed(tracer, plainTextOf(said) ?? '') ?? []
  if (!handler) return undefined
  const { code, scope } = handler
  // A parameter for the request gets the request, others get the given value of the same name.
  // What is missing becomes an instance of its type, or unknown without a type.
  const args = code.parameters.map(({ name, type }) => {
    const typed = type && { type, module: scope.module }
    const meaning = typed && tracer.meanings.of(typed)
    if (meaning?.is === 'foreign' && /Request$/.test(meaning.name)) return outside('symfony.Request')
    return membersOf(given).get(name) ?? (typed ? tracer.instance(typed) : unknown)
  })
  return tracer.call(handler, args, module)
}

/**
 * Where the spreads below hold the same key, the later one wins, so their order counts.
 */
export const symfony: Framework = {
  style,
  // Other frameworks build on parts of this one, and some programs keep copies of them.
  uses: /^(?!<\?php[\s\S]{0,1000}?\nnamespace Symfony\\)[\s\S]*?(?:Symfony\\Component\\Routing\\(?:Annotation|Attribute|RouteCollection)\b|\bRoutingConfigurator\b|Symfony\\Bundle\\FrameworkBundle\\Controller|(?:FOS\\RestBundle\\Controller|Sensio\\Bundle\\FrameworkExtraBundle\\Configuration\\Route)\b|ApiPlatform\\[\w\\]+\\(?:ApiResource\b|\{[^}]*\bApiResource\b))/,
  prepare: (tracer) => {
    readConfigured(tracer, style)
    readSecurityCode(tracer)
  },
  read,
  readAll,
  standsAt: folderOfProgram,
  types: normalizedTypes,
  calls: {
    ...operationCalls,
    ...collectionCalls(style, handlerNamed),
    ...securityCalls,
    ...configuratorCalls((reading, handler) => {
      // The callback gets only the handler, so its class is looked up among the types of the
      // module; a handler that is no method of a class is not read.
      const { module } = handler.scope
      const type = [...module.types.values()].find(({ code }) => code.methods.includes(handler.code))
      if (type) readMethod(reading, new Marks(reading.tracer, module), type.code, handler)
    }, style),
    ...responseCalls,
    ...each('forward AbstractController.forward', forward),
    // `$this->cache->get('orders', function (ItemInterface $item) { return $this->orders->all(); })`
    ...each('CacheInterface.get TagAwareCacheInterface.get', (({ tracer, args, module }) =>
      args[1] ? tracer.call(args[1], [unknown], module) : undefined) as Native),
    ...each('createNotFoundException AbstractController.createNotFoundException', fail('404')),
    ...each('createAccessDeniedException AbstractController.createAccessDeniedException', fail('403')),
    ...formCalls,
    HttpException: ({ args }) => ({ is: 'object', members: new Map([['status', args[0] ?? unknown]]) }),
    ...each('denyAccessUnlessGranted AbstractController.denyAccessUnlessGranted', (({ tracer }) => {
      // What is checked here isn't worked out; the gap records that some access rule exists.
      tracer.contract.gaps.add('auth-unknown')
      return unknown
    }) as Native),
    ...argumentCalls,
    ...requestCalls,
    ...repositoryCalls,
  },
  members: {
    ...responseMembers,
    ...serializerKeys,
    ...Object.fromEntries(
      Object.entries(patterns).map(([name, pattern]) => [`Requirement.${name}`, () => text(pattern)]),
    ),
    ...requestMembers,
  },
}
