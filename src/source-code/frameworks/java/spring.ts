/*
 * Reads Spring web programs into routes and contracts. `read` first collects what a module says
 * for others, such as controller advice, and `readAll` then goes through all modules for security
 * and prefixes before it turns controllers into routes. A route carries a `read` callback that
 * fills its contract later, with `dialect` for data or `pageDialect` for pages. The advice list
 * and the cache of model methods are shared through the tracer, so `read` has to have seen the
 * modules before a route is read. The `calls` table tells the tracer what Spring's own methods and
 * constructors give back.
 */
import { onceIn } from '../../../base/once-in'
import {
  type Expression,
  type FunctionCode,
  type Mark,
  named,
  type Parameter,
  type TypeCode,
} from '../../code'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { isVague } from '../../program/vague'
import {
  allOf,
  eitherOf,
  type Located,
  type Module,
  oneOf,
  plainTextOf,
  type Typed,
  unknown,
  type Value,
} from '../../program/values'
import { each, markOf } from '../../types/basics'
import { isEmpty } from '../../types/left-open'
import { schemasOf } from '../../types/schemas'
import type { Framework } from '../framework'
import { Marks, meantIn, methodOf, methodsOfType } from '../marks'
import { joinPaths, type Reading, Routers } from '../routes'
import { statusOf } from '../status'
import { answerAdvice, noteWraps } from './answer-wraps'
import { archivePlace } from './archives'
import { settingsGiven } from './beans'
import { begunWith, built, builtError, builtIn, holding, leadsOn, withStatus } from './built-responses'
import { type ContractWords, saying, withContract } from './contracts'
import { readBefore, readMethod } from './controllers'
import { type Argument, type Dialect, nameIn } from './dialect'
import { noteHandlers } from './exception-handlers'
import { javaFilterPlaces, readWebFilters } from './filter-places'
import { readFilterBeans, readInterceptorFiles, springInterceptors } from './guards'
import { rootOf } from './jackson'
import { laterValues } from './later-values'
import { withMeanings, withMeaningsOf } from './marks'
import { mediaTypeIn } from './media-types'
import { goTogether } from './modules'
import { requestParts } from './request-parts'
import { responseBuilders, typeIn } from './response-builders'
import { readSecurityFiles } from './security-files'
import { servletAnswers } from './servlet-answers'
import { servletRequests } from './servlet-requests'
import { contextPath, javaServlets, nearestOf, readStart, type Servlet, servletsOf } from './servlets'
import { settingNamed, withSettings } from './settings'
import { shiro } from './shiro'
import { withContexts } from './spring-contexts'
import { serveRepositories } from './spring-data'
import { prefixFor, readPrefixes, springPrefixes } from './spring-prefixes'
import { springProblems } from './spring-problems'
import { serveBeans, springRoutes, style } from './spring-routes'
import { noteCustomizers, readSecurity, springSecurity } from './spring-security'
import { isShownAsJson, serveViews, springViews } from './spring-views'
import { statusNumbers } from './status-numbers'
import { isToldErrors } from './told-errors'
import { noteSecurity } from './who-may-call'

/**
 * A value of `undefined` marks an annotation that names its verbs itself, in `method`. Membership
 * is therefore tested with `Object.hasOwn` and not by the value, which also keeps out names that
 * any object inherits, such as `toString`.
 */
const mappings: Record<string, string | undefined> = {
  GetMapping: 'GET',
  PostMapping: 'POST',
  PutMapping: 'PUT',
  PatchMapping: 'PATCH',
  DeleteMapping: 'DELETE',
  RequestMapping: undefined,
  GetExchange: 'GET',
  PostExchange: 'POST',
  PutExchange: 'PUT',
  PatchExchange: 'PATCH',
  DeleteExchange: 'DELETE',
  HttpExchange: undefined,
}

/**
 * Puts what a contract promises into Spring's own annotations, so that the code for written
 * annotations can read it as well.
 */
const contractWords: ContractWords = {
  verb(method, path, form) {
    // `GET` becomes `GetMapping`: the first letter stays and the rest is lowered. The result has
    // to be a key of `mappings`, or no route comes of it.
    const mark = saying(`${method[0]}${method.slice(1).toLowerCase()}Mapping`, path)
    // The media type of a form becomes a `consumes` argument, the shape in which `mediaOf` looks
    // for it.
    const consumes: Expression | undefined = form === undefined ? undefined : { is: 'text', value: form }
    return [consumes ? { ...mark, args: [...mark.args, { name: 'consumes', value: consumes }] } : mark]
  },
  place: {
    path: 'PathVariable',
    query: 'RequestParam',
    form: 'RequestParam',
    header: 'RequestHeader',
    cookie: 'CookieValue',
  },
  body: 'RequestBody',
}

/** What stands before the controllers of a file, whatever they say themselves. */
function startFor(tracer: Tracing, modules: readonly Module[]): (module: Module) => string {
  const { program } = tracer
  // The lookbehind leaves out `MessageDispatcherServlet`, which serves SOAP messages and not
  // controllers.
  const servlets = withContexts(program, servletsOf(tracer, /(?<!Message)DispatcherServlet/))
  // What a program starts as its only servlet has all that it answers.
  const isWhole = ({ spaces, about }: Servlet) =>
    !spaces || (servlets.length === 1 && about.includes('DispatcherServletInitializer'))
  // Servlets bound to certain packages are left out here, unless the only one comes from a
  // `DispatcherServletInitializer`. The others are matched by package further down.
  const whole = servlets.filter(isWhole)
  const nearest = nearestOf(whole, modules)
  // That of another program says nothing of this one.
  const placeOf = (module: Module) => {
    // The nearest start counts only if a servlet with that start goes together with this module.
    // Otherwise `undefined` lets the caller go on to the settings.
    const place = nearest(module)
    const isOwn = whole.some(({ file, start }) => start === place && goTogether(program, file, module.path))
    return isOwn ? place : undefined
  }
  // The answer is worked out for each module, since two modules may belong to different servlets
  // or have different settings.
  return (module) => {
    const said = (name: string) =>
      withSettings(program, settingNamed(program, name, module.path) ?? '', module.path)
    const { space } = module.code
    // The added dot keeps to whole package names: `com.shop` covers `com.shop.web` but not
    // `com.shopping`.
    const own = servlets.find(({ spaces }) =>
      spaces?.some((one) => space === one || space.startsWith(`${one}.`)),
    )
    // From the most specific to the most general: the servlet that scans this package, then the
    // nearest one for a whole program, then the settings. With `??` a servlet whose start is an
    // empty text still counts and keeps the settings from being asked.
    const servlet =
      own?.start ?? placeOf(module) ?? (said('spring.mvc.servlet.path') || said('server.servlet-path'))
    // The WebFlux base path is asked for only when context path and servlet path together come to
    // nothing.
    return joinPaths(contextPath(tracer, module) ?? '', servlet) || said('spring.webflux.base-path')
  }
}

/**
 * Leaves controllers alone, because advice or a filter that concerns them may be in a module that
 * is read later. They wait for `readAll`.
 */
function read(tracer: Tracing, module: Module): void {
  const marks = new Marks(tracer, module)
  for (const { code } of module.types.values()) {
    noteCustomizers(tracer, code, module)
    readFilterBeans(tracer, code, module)
    readStart(tracer, code, module)
    noteWraps(tracer, code, module)
    if (marks.find(code, 'ControllerAdvice', 'RestControllerAdvice')) {
      noteHandlers(tracer, code, module)
      advices(tracer).push({ code, module })
    }
  }
}

/**
 * Filled by `read` and used when routes are read. An advice class that is added later than that
 * would be missed.
 */
const advices = once((): { code: TypeCode; module: Module }[] => [])

/**
 * Keyed by the type object, because the same class is asked again for each route and for each
 * object that a request fills.
 */
const ownModelMethods = once((): Map<TypeCode, Located<'function'>[]> => new Map())

/** `@ModelAttribute("car") Car car(@PathVariable Long id)`, of a controller or for all of them, is asked before each handler. */
function modelMethods(tracer: Tracing, type: TypeCode, module: Module): Located<'function'>[] {
  // Advice of another program in the same source has no say over this controller.
  const isForAll = ({ module: of }: { module: Module }) => goTogether(tracer.program, of.path, module.path)
  return [{ code: type, module }, ...advices(tracer).filter(isForAll)].flatMap((one) =>
    onceIn(ownModelMethods(tracer), one.code, () =>
      one.code.methods.flatMap((code) =>
        markOf(code, 'ModelAttribute') && !code.marks.some(({ name }) => Object.hasOwn(mappings, name))
          ? [methodOf(code, one.code, one.module)]
          : [],
      ),
    ),
  )
}

/** Controllers, when all that the program says of them is known. */
function readAll(tracer: Tracing, modules: readonly Module[]): void {
  schemasOf(tracer).habits.knowsParameters = true
  // Security is gone through for all modules before any route is made, so that a configuration
  // class in the last module counts for a controller in the first.
  for (const module of modules)
    for (const { code } of module.types.values()) readSecurity(tracer, code, module)
  readSecurityFiles(tracer)
  readInterceptorFiles(tracer)
  readWebFilters(tracer)
  // Prefixes have a loop of their own for the same reason: `prefixFor` is asked in the loop over
  // controllers, when all of them have to be known.
  for (const module of modules) {
    for (const { code } of module.types.values()) readPrefixes(tracer, code, module)
  }
  const start = startFor(tracer, modules)
  // Makes a new router at each call, so that a prefix belongs to one module and isn't changed by
  // the next.
  const routerFor = (module: Module) => {
    const router = Routers.of(tracer).make(style, true)
    router.prefix = start(module)
    return router
  }
  serveRepositories(tracer, routerFor, noteSecurity)
  for (const module of modules) {
    const marks = new Marks(tracer, module)
    for (const { code } of module.types.values()) {
      // Beans and view controllers are looked for in all types, as configuration classes have no
      // controller mark.
      serveBeans(tracer, code, module, start(module))
      serveViews(tracer, code, module, start)
      // `promised` is undefined for a class without a contract. With one, its `type` takes the
      // place of the written code.
      const promised = withContract(tracer, code, module, contractWords)
      // This is a new object, so `code` keeps its marks as written. Caches keyed by type, such as
      // `ownModelMethods`, see the copy, which is why the same `type` is handed on from here.
      const type = { ...(promised?.type ?? code), marks: [...withMeanings(tracer, module, code.marks)] }
      // `class PetsDelegate implements PetsApiDelegate` answers for a controller that the build makes.
      const isDelegate = promised !== undefined && /ApiDelegate"/.test(JSON.stringify(code.bases))
      const isApi = isDelegate || marks.find(type, 'RestController') !== undefined
      // A delegate has no mapping for the place of its controller, so the base of the contract is
      // added to the start.
      const before = isDelegate ? joinPaths(start(module), promised.base) : start(module)
      // `@AdminController`: a handler mapping of the program looks for a mark of its own.
      const isOne = isApi || type.marks.some(({ name }) => /Controller$/.test(name))
      if (isOne) readController(tracer, module, marks, type, isApi, before)
    }
  }
}

function readController(
  tracer: Tracing,
  module: Module,
  marks: Marks,
  type: TypeCode,
  isApi: boolean,
  start: string,
): void {
  noteHandlers(tracer, type, module)
  const router = Routers.of(tracer).make(style, true)
  router.prefix = joinPaths(start, prefixFor(tracer, type, module))
  // The class's own marks stand before inherited ones and `find` takes the first, so a mapping on
  // the class replaces that of its base and isn't joined with it.
  const around = type.marks
    .concat(inheritedMarks(tracer, type, module))
    .find(({ name }) => name === 'RequestMapping' || name === 'HttpExchange')
  // What the class says holds beside what each method says.
  const shared = around ? methodsSaid(marks, around) : []
  const methods = [...methodsOfType(tracer, type, module)]
  const isData = ({ code, scope }: Located<'function'>) => {
    const own = new Marks(tracer, scope.module, type)
    // `@RestController` says nothing of those that name a page themselves.
    if (code.returns?.is === 'named' && code.returns.name === 'ModelAndView') return false
    // One sign is enough. `ResponseEntity` is searched for in the whole return type, so
    // `Mono<ResponseEntity<Car>>` counts too. The JSON view comes last because it needs a search
    // through the program's files.
    return (
      isApi ||
      own.find(code, 'ResponseBody', 'ResponseStatus') !== undefined ||
      own.find(type, 'ResponseBody') !== undefined ||
      /ResponseEntity/.test(JSON.stringify(code.returns ?? '')) ||
      writesItself(code) ||
      (isShownAsJson(tracer, scope.module.path) && isOwnType(tracer, code, scope.module))
    )
  }
  for (const one of methods) {
    const method = withMeaningsOf(tracer, one)
    const { code } = method
    // The marks of an inherited method are read in the module that declares it, where its
    // constants have their meaning. The paths of the class are read with `marks` instead.
    const own = new Marks(tracer, method.scope.module, type)
    const speaks = isData(method) ? dialect : pageDialect
    for (const mark of code.marks) {
      if (!Object.hasOwn(mappings, mark.name)) continue
      for (const verb of verbsOf(own, mark, shared)) {
        for (const start of marks.paths(around, 'value', 'path', 'url')) {
          for (const path of own.paths(mark, 'value', 'path', 'url')) {
            router.add({
              is: 'route',
              route: {
                method: verb,
                path: withSettings(tracer.program, joinPaths(start, path), module.path),
                module: method.scope.module,
                line: code.line,
                handlers: [method],
                // Runs when the route is read, not when it is added. Conditions and model methods
                // go before the handler, as Spring checks and calls them in that order, and
                // security is noted last.
                read: (reading) => {
                  noteConditions(reading, own, [around, mark])
                  for (const one of modelMethods(tracer, type, module)) readBefore(reading, type, one, speaks)
                  readMethod(reading, type, method, speaks)
                  noteSecurity(reading)
                },
              },
            })
          }
        }
      }
    }
  }
}

/** `@GetMapping(params = "mode=fast", headers = "X-Api-Version")`: without these it is another route, or none. */
function noteConditions({ contract }: Reading, marks: Marks, mappings: readonly (Mark | undefined)[]): void {
  for (const mapping of mappings) {
    for (const [name, place] of [
      ['params', contract.query],
      ['headers', contract.header],
    ] as const) {
      for (const one of marks.named(mapping, name) ? marks.paths(mapping, name) : []) {
        // `mode=fast` gives the key `mode` and the value `fast`, so the input must be that
        // constant; `X-Api-Version` has no value and may be any text. Negated forms such as
        // `!mode` or `mode!=fast` don't match and are passed over, since they ask for no input.
        const [, key, value] = /^([\w.-]+)(?:=(.*))?$/.exec(one) ?? []
        // These two headers choose a media type, which isn't an input of its own.
        if (!key || /^(?:accept|content-type)$/i.test(key)) continue
        const input = place.get(key)
        input.schema = value === undefined ? { type: 'string' } : { const: value }
        input.required = true
      }
    }
  }
}

/** `Car show()`: only a text, or what the framework knows, names a page. */
function isOwnType(tracer: Tracing, { returns }: FunctionCode, module: Module): boolean {
  // A type has to be defined in the program to count. `String`, `void` and the framework's own
  // types give false, as does a class with a base whose name ends in `View`.
  const meaning = returns && tracer.meanings.of({ type: returns, module })
  return (
    meaning?.is === 'defined' &&
    !meaning.code.bases.some((one) => one.is === 'named' && one.name.endsWith('View'))
  )
}

/** `void download(HttpServletResponse response)` */
const writesItself = ({ returns, parameters }: FunctionCode): boolean =>
  returns?.is === 'named' &&
  returns.name === 'void' &&
  parameters.some(
    ({ type }) => type?.is === 'named' && /^(?:HttpServlet|ServerHttp)Response$/.test(type.name),
  )

/**
 * Goes up depth first: the marks of a base, then those of its own bases, then the next base. Each
 * is read in the module of the class that has it. The test against `type` stops a class that would
 * name itself as its base.
 */
function inheritedMarks(tracer: Tracing, type: TypeCode, module: Module): Mark[] {
  return type.bases.flatMap((base) => {
    const of = tracer.meanings.of({ type: base, module })
    return of.is === 'defined' && of.code !== type
      ? [
          ...meantIn(of.code.marks, new Marks(tracer, of.module, of.code)),
          ...inheritedMarks(tracer, of.code, of.module),
        ]
      : []
  })
}

/** `method = {RequestMethod.GET, RequestMethod.POST}` */
function methodsSaid(marks: Marks, mark: Mark): string[] {
  const said = marks.named(mark, 'method')
  return (said?.is === 'list' ? said.items : allOf(said)).flatMap((one) =>
    one.is === 'outside' ? [one.path.split('.').at(-1)!] : (plainTextOf(one) ?? []),
  )
}

function verbsOf(marks: Marks, mark: Mark, shared: readonly string[]): Iterable<string> {
  const known = mappings[mark.name]
  const names = new Set([...(known ? [known] : methodsSaid(marks, mark)), ...shared])
  return names.size > 0 ? names : ['*']
}

/** What Spring fills in itself. */
const provided =
  /^(?:HttpServletRequest|HttpServletResponse|ServerHttpRequest|ServerHttpResponse|ServerWebExchange|WebRequest|NativeWebRequest|ServletWebRequest|HttpSession|Principal|Authentication|Map|Model|ModelMap|ModelAndView|BindingResult|Errors|Locale|UriComponentsBuilder|Jwt|UserDetails|OidcUser|OAuth2User|CsrfToken|\w*AuthenticationToken|\w*AuthenticatedPrincipal|HandlerMethod|HttpMethod|RedirectAttributes|HttpHeaders|SseEmitter|PagedResourcesAssembler|SessionStatus|TimeZone|ZoneId|OutputStream|Writer|MultipartHttpServletRequest|MultipartRequest)$/

/** `class StaffToken implements Authentication`: whoever asks, as Spring Security knows them. */
function isCaller(tracer: Tracing, typed: Typed, depth = 0): boolean {
  // A type from a library is known by the end of its name, one of the program by its bases. The
  // climb ends after five steps, so bases that run in a circle can't keep it going.
  const meaning = tracer.meanings.of(typed)
  if (meaning.is === 'foreign')
    return /(?:^|\.)(?:Principal|\w*Authentication(?:Token)?|UserDetails)$/.test(meaning.name)
  return (
    meaning.is === 'defined' &&
    depth < 5 &&
    tracer.meanings.bases(meaning).some((base) => isCaller(tracer, base, depth + 1))
  )
}

/**
 * Tells which part of a request fills each argument. A known annotation decides first, then the
 * type, then annotations of the program's own; what is left is a query parameter, or fields if its
 * schema is a reference. The order matters, as a type that Spring provides must not end up as a
 * query parameter.
 */
const dialect: Dialect = {
  argument(parameter, marks, reading, schema) {
    const mark = parameter.marks.find(({ name }) =>
      /^(?:PathVariable|RequestParam|RequestHeader|CookieValue|RequestBody|RequestPart|ModelAttribute|AuthenticationPrincipal|MatrixVariable|RequestAttribute|SessionAttribute|Value)$/.test(
        name,
      ),
    )
    const type = parameter.type?.is === 'named' ? parameter.type.name : ''
    const required = oneOf(marks.named(mark, 'required'))
    // `@Validated class Cars` has parameters checked, too.
    const isChecked =
      marks.type !== undefined &&
      markOf(marks.type, 'Validated') !== undefined &&
      parameter.marks.some(({ name }) => /^Not(?:Null|Blank|Empty)$/.test(name))
    const isOptional =
      (required.is === 'constant' && required.value === false && !isChecked) ||
      marks.named(mark, 'defaultValue') !== undefined ||
      type === 'Optional' ||
      markOf(parameter, 'Nullable') !== undefined
    const said = { ...nameIn(marks, mark, 'value', 'name'), isOptional }
    // Searching the text of the schema finds a file at any depth, so a list of files counts as
    // well.
    const isFile = JSON.stringify(schema).includes('"format":"binary"')
    switch (mark?.name) {
      case 'PathVariable':
        return { from: 'path', ...said }
      case 'RequestParam':
        return { from: isFile ? 'file' : 'query', ...said }
      case 'RequestHeader':
        return { from: 'header', ...said }
      case 'CookieValue':
        return { from: 'cookie', ...said }
      case 'RequestBody':
        return {
          from: 'body',
          isOptional: said.isOptional,
          name: rootOf(reading.tracer, parameter.type, reading.route.module),
        }
      case 'RequestPart':
        return { from: 'file', ...said }
      // Here `schema.$ref` tells an object with fields from a simple value.
      case 'ModelAttribute':
        // A text isn't filled in field by field: it comes from a method of that name.
        return schema.$ref ? objectSent(parameter, marks, reading) : { from: 'nothing' }
      case undefined:
        break
      default:
        return { from: 'nothing' }
    }
    if (type === 'Pageable' || type === 'Sort') {
      // The inputs are written to the contract at once, so the argument itself has nothing to add.
      notePage(reading, type, marks.text(markOf(parameter, 'Qualifier'), 'value'))
      return { from: 'nothing' }
    }
    // `HttpEntity<Car> request` is the body with its headers.
    if (/^(?:(?:Http|Request)Entity|InputStream|Reader)$/.test(type)) return { from: 'body' }
    // Catches the program's own classes for a caller, which `provided` can't know by name.
    const isPerson =
      parameter.type !== undefined && isCaller(reading.tracer, { type: parameter.type, module: marks.module })
    if (provided.test(type) || isPerson) return { from: 'nothing' }
    if (isFile) return { from: 'file' }
    // `@FilterFor(Car.class) Filter filter`: a resolver of the program's own makes it of the request.
    const { tracer, route } = reading
    const isOwn = ({ name }: Mark) => {
      const meaning = tracer.meanings.of({ type: named(name), module: route.module })
      // `@Sorting String sort` may only be checked: `@Constraint @interface Sorting`.
      return meaning.is === 'defined' && !meaning.code.marks.some((one) => one.name === 'Constraint')
    }
    // `PageQuery query` of a package has fields that are out of sight.
    const isHidden = parameter.type !== undefined && !mark && isEmpty(schema) && !isVague(parameter.type)
    // The contract records a gap instead of a guessed parameter: something is read from the query,
    // but its names can't be told.
    if (isHidden || parameter.marks.some(isOwn)) {
      reading.contract.gaps.add('query-unknown')
      return { from: 'nothing' }
    }
    // A number can't be null, and only a missing `boolean` is false.
    const isNumber = /^(?:int|long|double|float|short|byte|char)$/.test(type)
    const isNeeded = isNumber || parameter.marks.some(({ name }) => /^Not(?:Null|Blank|Empty)$/.test(name))
    return schema.$ref ? objectSent(parameter, marks, reading) : { from: 'query', isOptional: !isNeeded }
  },
  status: (_, code, marks) =>
    statusOf(marks.value(marks.find(code, 'ResponseStatus'), 'value', 'code')) ?? '200',
  consumes: (code, type, marks) => mediaOf(code, type, marks, 'consumes'),
  produces: (code, type, marks) => mediaOf(code, type, marks, 'produces'),
}

/** `Owner owner` is filled by a request, unless a method of the controller has found one and nothing is sent to change it. */
function objectSent(parameter: Parameter, marks: Marks, { tracer, route }: Reading): Argument {
  const type = parameter.type?.is === 'named' ? parameter.type.name : ''
  // Without a name in the annotation Spring makes one of the type: `PetOwner` is `petOwner`.
  const name =
    marks.text(markOf(parameter, 'ModelAttribute'), 'value', 'name') ??
    type.charAt(0).toLowerCase() + type.slice(1)
  // Without a class there are no model methods to ask. `closedFields` relies on this return, as it
  // takes `marks.type` for granted.
  if (!marks.type) return { from: 'fields' }
  const isFound = modelMethods(tracer, marks.type, route.module).some(
    ({ code }) =>
      marks.text(markOf(code, 'ModelAttribute'), 'value', 'name') === name ||
      (code.returns?.is === 'named' && code.returns.name === type),
  )
  const [handler] = route.handlers
  // Validation, or an argument that is told the errors of this one, shows that the request does
  // fill the object.
  const isChanged =
    (handler?.is === 'function' && isToldErrors(handler.code, parameter)) ||
    markOf(parameter, 'Valid', 'Validated') !== undefined
  if (isFound && !isChanged) return { from: 'nothing' }
  return { from: 'fields', closed: closedFields(tracer, marks, route.module, name) }
}

/** `@InitBinder void bind(WebDataBinder binder) { binder.setDisallowedFields("id"); }` */
function closedFields(tracer: Tracing, marks: Marks, module: Module, name: string): string[] {
  return [{ code: marks.type!, module }, ...advices(tracer)].flatMap(({ code: type, module: of }) =>
    type.methods.flatMap((code) => {
      const mark = markOf(code, 'InitBinder')
      const names = mark ? marks.paths(mark, 'value').filter(Boolean) : []
      if (!mark || (names.length > 0 && !names.includes(name))) return []
      // The call is searched for in the source text of the method. `setDisallowedFields("id",
      // "owner.id")` gives `id` and `owner.id`. Names given as constants have no quotes and aren't
      // found, and without such a call the list is empty.
      const [, said = ''] =
        /\.setDisallowedFields\(([^)]*)\)/.exec(tracer.program.excerpt(of.path, code.line, code.lastLine)) ??
        []
      return Array.from(said.matchAll(/"([^"]+)"/g), ([, one]) => one!)
    }),
  )
}

/** `Pageable page` is `?page=1&size=20&sort=name,desc`, unless settings call that otherwise. */
function notePage({ tracer, contract, route }: Reading, type: string, qualifier: string | undefined): void {
  const said = (name: string) => settingNamed(tracer.program, `spring.data.web.${name}`, route.module.path)
  const start = (qualifier ? `${qualifier}_` : '') + (said('pageable.prefix') ?? '')
  const { query } = contract
  if (type === 'Pageable')
    for (const name of ['page', 'size'])
      query.get(start + (said(`pageable.${name}-parameter`) ?? name)).schema = { type: 'integer' }
  // The sort parameter takes the qualifier but not the prefix, which the setting defines for
  // `Pageable` alone. A plain `Sort` argument gets just this one.
  const sort = (qualifier ? `${qualifier}_` : '') + (said('sort.sort-parameter') ?? 'sort')
  query.get(sort).schema = { type: 'array', items: { type: 'string' } }
}

/** A page has a name, or is another one that people are sent to. */
const pageDialect: Dialect = {
  ...dialect,
  isOfPages: true,
  // A page is HTML whatever its mapping says; `consumes` and the arguments are read as for data.
  produces: () => 'text/html',
}

/**
 * The method's marks come before those of the class, so a media type on the method wins. Marks
 * that aren't mappings are skipped, and `undefined` means that nothing was said.
 */
function mediaOf(code: FunctionCode, type: TypeCode, marks: Marks, name: string): string | undefined {
  for (const mark of [...code.marks, ...type.marks]) {
    if (!Object.hasOwn(mappings, mark.name)) continue
    const found = mediaTypeIn(marks.named(mark, name))
    if (found) return found
  }
  return undefined
}

/**
 * For 201 the argument is left out of the body: `ResponseEntity.created(uri)` takes the location
 * of what was made, while `ok(car)` takes the body.
 */
const begin =
  (status: string): Native =>
  ({ args }) =>
    built({ status, ...(status !== '201' && args[0] && holding(args[0])) })

/** A value, or 404 without one; `ResponseEntity.of(problem)` is told its status by that. */
const found: Native = ({ args: [one] }) =>
  builtIn(one) ? one : eitherOf([built({ status: '200', value: one ?? unknown }), built({ status: '404' })])

/**
 * Setters that return the response itself, so that a chain of calls goes on with the same value.
 */
const unchanged: Native = ({ self }: Call) => self

/**
 * In `calls` a later entry replaces an earlier one of the same name, so those written out here win
 * over the tables spread before them. Moving a spread to the end could change what a call means.
 */
export const spring: Framework = {
  style,
  uses: /\bimplements\s+\w+ApiDelegate\b|@(?:Rest)?Controller(?:Advice)?\b|org\.springframework\.(?:boot\.)?web|\bSpringApplication(?:Builder)?\b|\bRouterFunction\b|\b(?:Server)?HttpSecurity\b|\bEnable(?:ResourceServer|OAuth2Sso|\w*MethodSecurity)\b|\bWebSecurity(?:Customizer|ConfigurerAdapter)\b|\bauthorize(?:HttpRequests|Requests|Exchange)\(|\bShiroFilter|\bSa(?:Reactor|Servlet)Filter\b/,
  read,
  readAll,
  standsAt: archivePlace,
  given: settingsGiven,
  requests: servletRequests ?? {},
  members: statusNumbers.members ?? {},
  calls: {
    ...statusNumbers.calls,
    ...javaServlets,
    ...servletAnswers,
    ...springPrefixes,
    ...springSecurity,
    ...shiro,
    ...springInterceptors,
    ...javaFilterPlaces,
    ...requestParts,
    ...springRoutes,
    ...springProblems,
    ...responseBuilders,
    ...springViews,
    ...answerAdvice,
    ...laterValues,
    'ResponseEntity.ok': begin('200'),
    'ResponseEntity.created': begin('201'),
    'ResponseEntity.accepted': begin('202'),
    'ResponseEntity.noContent': begin('204'),
    'ResponseEntity.badRequest': begin('400'),
    'ResponseEntity.notFound': begin('404'),
    'ResponseEntity.unprocessableEntity': begin('422'),
    'ResponseEntity.internalServerError': begin('500'),
    'ResponseEntity.status': ({ args }) => begunWith(args[0]),
    // Spring Data REST has these for controllers beside its own.
    'ControllerUtils.toEmptyResponse': ({ args }) => built(withStatus(statusOf(args[0]))),
    'ControllerUtils.toResponseEntity': ({ tracer, args }) => {
      // The type that they are declared with has only links.
      tracer.contract.gaps.add('response-schema-unknown')
      // The second argument holds the headers, so the body is the third.
      return built({ ...withStatus(statusOf(args[0])), value: args[2] ?? unknown })
    },
    RedirectView: () => built({ status: '302' }),
    // Only a view that leads on makes an answer here. Otherwise `undefined` leaves the call
    // without a value from this table.
    ModelAndView: ({ args: [view] }) => (leadsOn(view) ? built({ status: '302' }) : undefined),
    // The package of JHipster does that with what a store has found.
    'ResponseUtil.wrapOrNotFound': found,
    ...each('ResponseEntity.of ResponseEntity.ofNullable', found),
    ResponseEntity: ({ args }) => {
      // `find` gives the argument and not its status, and `begunWith` reads it from that. `new
      // ResponseEntity<>(car, HttpStatus.CREATED)` has the value `car`, and `new
      // ResponseEntity<>(HttpStatus.OK)` has none, because its one argument is the status.
      const status = args.find(statusOf)
      const value: Value | undefined = args.length > 1 || !status ? args[0] : undefined
      // `new ResponseEntity<>(body, HttpStatus.valueOf(error.getStatus()))`
      const isUntold = !status && args.length > 1
      // A media type may come with the headers argument, wherever that stands, and is then kept
      // together with the value.
      const { mediaType } = typeIn(args.find((one) => typeIn(one).mediaType))
      const held = value && (mediaType ? built({ value, mediaType }) : value)
      // With a status, or with several arguments of which none can be read as one, `begunWith`
      // decides, and it gets `undefined` in the second case. A single argument that is no status
      // is held as the body.
      return status || isUntold ? begunWith(status, held) : built(held ? holding(held) : {})
    },
    ...methodsOf(['response'], each('title detail type instance property', unchanged)),
    ...Object.fromEntries(
      ['ResponseStatusException', 'ErrorResponseException'].map((name): [string, Native] => [
        name,
        ({ args }) => builtError(name, statusOf(args[0])),
      ]),
    ),
  },
}
