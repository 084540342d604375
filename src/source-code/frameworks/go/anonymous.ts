/*
 * Models how Go code and widely used Go packages behave for a request that carries no credentials,
 * and bundles the result as the `Language` object `goLanguage`. Absent credentials travel through
 * it as `missing` and the errors they cause as `lost`, so that later comparisons and error checks
 * can be decided. `call` judges a call by its path text and arguments, while `ofType`, `inOrder`
 * and `ofObject` give values the fields, methods and zero values of Go types. What belongs to one
 * run, such as the writer, the request, the pending status and the next handler, is shared through
 * `keptFor(way)`. Several values are recognised by identity, so they must be passed on as they are
 * and not copied.
 */
import { type Field, named, type Type, type TypeCode } from '../../code'
import { sessionCookie } from '../../libraries/script-sessions'
import { fitting } from '../../program/fitting-pattern'
import { onceIn } from '../../program/names'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { type Located, oneOf, plainTextOf, type Scope, typedIn, type Value } from '../../program/values'
import { End, Thrown } from '../../sign-in/anonymous/ends'
import { errorOf } from '../../sign-in/anonymous/foreign'
import { callText, isAmong } from '../../sign-in/anonymous/texts'
import {
  decided,
  type Given,
  isMissed,
  isMissing,
  mayMiss,
  missing,
  Names,
  native,
  type Of,
  objectOf,
  plain,
  something,
  type Thing,
  tested,
  textIn,
  unknown,
} from '../../sign-in/anonymous/things'
import type { ForeignCall, Language, Way } from '../../sign-in/anonymous/way'
import { isForOthers, isHarmless, mayAsk, wraps } from '../../sign-in/names'
import { refusal } from '../../sign-in/refusing'
import { signInBy, signInWithCookie } from '../../sign-in/sign-ins'
import { statusNamed } from '../status'
import {
  answer,
  hasLed,
  isError,
  keep,
  keptFor,
  listOf,
  lost,
  madeError,
  redirect,
  said,
  sessionOf,
  showsWho,
  statusIn,
  statusOfError,
  written,
} from './anonymous-request'
import { checkedByTable } from './checked'
import { meetPackaged } from './packaged-guards'

// What Go and its packages do with an anonymous request.

const saysError = /^_*(?:e|er|err|error|\w*Err(?:or)?)$/
/**
 * `isErr` fits this pattern and `saysError` alike; `results` asks `saysError` first, so such a
 * name becomes an error and not a false.
 */
const saysWhether = /^(?:ok|found|exists|is\w*|has\w*|valid)$/

const none = plain(undefined)

/** What a package makes of a whole request may go wrong because of who sends it. */
const ofRequest: Thing = { is: 'unknown' }

/**
 * `user, err := find(token)`, where there is no token: the last of them says so. What else a handler needs, such as
 * a database, fails whoever asks.
 */
function results(way: Way, given: Thing, names: readonly string[]): readonly Thing[] | undefined {
  // On the last way, an unknown input with no mark counts as a success: `user, err` gives an
  // unknown user and a nil error. `ofRequest` is told apart by identity, so it has to stay one
  // shared object; it skips this branch.
  if (way.isLast && given.is === 'unknown' && !given.isMissed && !given.isThere && given !== ofRequest)
    return names.map((name) => (saysError.test(name) ? plain(null) : unknown))
  if (!isMissing(given)) return undefined
  // For `user, ok, err` and a missing input this gives `missing`, false and `lost`, which lets
  // whichever check the handler makes take the branch for strangers.
  return names.map((name) =>
    saysError.test(name) ? lost : saysWhether.test(name) ? decided(false) : missing,
  )
}

/**
 * `ofType` hands values of these types back unchanged, before it looks for a definition with
 * fields or methods.
 */
const isPlain = /^(?:string|bool|u?int\d*|float\d+|byte|rune|any|error|\[\]byte)$/

/** `request.HeaderExtractor{"X-Key"}` */
const extractor = (way: Way, names: readonly Thing[]): Thing =>
  objectOf({
    ExtractToken: native(() =>
      listOf(...names.slice(0, 1).map((one) => way.look('header', textIn(one) ?? '')), lost),
    ),
  })

/** The fields of what has a type without a name: `var order struct { Number int }`. */
const shapes = new WeakMap<Thing, readonly Field[]>()

/** Values without names go to the fields in their order. */
function inOrder(fields: readonly Field[], given: Of<'object'>): Of<'object'> {
  // Values without names are stored under "0", "1" and so on. For the fields Name and Age, the
  // value under "0" is also set as Name and that under "1" as Age. The numbered entries stay, and
  // `given` itself is changed, so whoever holds the same object sees the names as well.
  fields.forEach(({ name }, at) => {
    const value = given.members.get(String(at))
    if (value) given.members.set(name, value)
  })
  return given
}

/** An interface stands for the only type that implements it: `ctx.Value(storeKey{}).(Store)` */
function keeperOf({ tracer }: Way, type: Type, scope: Scope): Thing | undefined {
  // Lookup needs a named type. For other types, and for a defined type that is no interface, the
  // result is undefined, and the callers fall back on what they already have.
  const meaning = type.is === 'named' ? tracer.meanings.of(typedIn(scope, type)) : undefined
  const isInterface = meaning?.is === 'defined' && meaning.code.sort === 'interface'
  const typed = isInterface ? tracer.names.keeper(meaning.code) : undefined
  return typed && { is: 'started', value: { is: 'instance', typed } }
}

/** `dep.Tokens().Verify(c)` */
function implemented(way: Way, of: Thing | undefined, name: string): Thing | undefined {
  if (of?.is !== 'started' || of.value.is !== 'instance') return undefined
  const { type, module } = of.value.typed
  // The declared type is read in the scope of the module that holds the instance, not of the
  // caller, since a type name has its meaning there.
  const only = keeperOf(way, type, module.scope)
  return only && way.member(only, name)
}

/**
 * This is matched against the JSON text of an embedded type, so the name is found however deeply
 * it is nested. The quotes demand the whole name: `mygin.Context` does not fit.
 */
const contextOf = /"(?:gin|echo|iris)\.Context"|"fiber\.Ctx"/
/**
 * The pattern covers the whole name: `currentUser`, `auth_user_id` and `Admin` fit, `userName` and
 * `users` do not.
 */
const holdsWho =
  /^(?:current|signed_?in|auth\w*)?_?(?:user|account|member|admin|principal|identity)(?:_?id)?$/i

/** `c.(*shop.Context)`: a context of the program's own, around that of the framework. Nobody has put a user there. */
function asOwnContext(way: Way, context: Of<'object'>, type: Type, scope: Scope): Thing | undefined {
  const { own } = keptFor(way)
  const meaning = way.tracer.meanings.of(typedIn(scope, type))
  if (meaning.is !== 'defined') return undefined
  const { code, module } = meaning
  const base = code.bases.find((one) => contextOf.test(JSON.stringify(one)))
  if (!base) return undefined
  // One wrapper is kept for a type, so two assertions to the same context type give the same
  // object, and a member set through one is seen through the other.
  const known = own.get(code)
  if (known) return known
  // The framework's context sits under the name Go gives the embedded field: `Context` for
  // `gin.Context`. The `...` member says that more may be set than is listed, so `ofObject`
  // reports a field without a value as unknown and not as Go's zero value.
  const made: Of<'object'> = {
    ...objectOf({ [baseName(base)]: context, '...': unknown }, (name) =>
      holdsWho.test(name) && code.fields.some((field) => field.name === name)
        ? way.look('user', name)
        : undefined,
    ),
    type: { is: 'type', code, module, statics: new Map() },
  }
  own.set(code, made)
  way.requests.add(made)
  return made
}

/** A type that has `Error() string`. */
function isErrorType({ tracer }: Way, type: Type, scope: Scope): boolean {
  const meaning = type.is === 'named' ? tracer.meanings.of(typedIn(scope, type)) : undefined
  return (
    meaning?.is === 'defined' &&
    tracer.names.methodOf(meaning.module, `${meaning.code.name}.Error`) !== undefined
  )
}

/** `var user User`, `make([]string, 0)`, `&User{}`, `found.(*User)` */
function ofType(way: Way, made: Thing, type: Type, scope: Scope): Thing {
  // The comparison is by identity: the shared `unknown` is replaced by what implements the
  // interface, while another unknown thing such as `ofRequest` keeps its own meaning.
  if (made === unknown) return keeperOf(way, type, scope) ?? made
  // An error stays itself if the text of the wanted type contains "err" in any case. Asked for as
  // something else, say `User`, it becomes `missing` when it carries the `hasLed` mark and nil
  // otherwise.
  if (made.is === 'object' && isError(made))
    return /err/i.test(JSON.stringify(type)) ? made : made.members.has(hasLed) ? missing : plain(undefined)
  if (type.is === 'nullable') {
    // `var wrong *APIError` waits for what `errors.As` finds.
    const isOpen = made.is === 'plain' && made.value === undefined && !made.isMissed
    // The pointer gets an empty object to point to, because the branch for `errors.As` in `call`
    // copies members into an object and could not fill a nil.
    const isForError = way.incomplete && isOpen && isErrorType(way, type.of, scope)
    if (isForError) return ofType(way, objectOf({}), type.of, scope)
    // A nil pointer stays nil, whereas `var user User` goes on below and becomes an object with
    // zero fields. `&User{}` takes the type that is pointed to.
    return made.is === 'plain' ? made : ofType(way, made, type.of, scope)
  }
  // Nil without `isMissed` is what a bare declaration holds, so it may turn into an empty list, an
  // empty map or a zero struct. A missed value must not, or it would lose the mark that says why
  // it is empty.
  const isNone = made.is === 'plain' && made.value === undefined && !made.isMissed
  if (isNone && type.is === 'list') return listOf()
  if (isNone && type.is === 'map') return objectOf({})
  // `func list(search string) (users []*User, err error) { …; return }`
  if (isNone && type.is === 'named' && type.name === 'error') return plain(null)
  if (made.is !== 'object' && !isNone) return made
  const whole: Of<'object'> = made.is === 'object' ? made : objectOf({})
  if (type.is === 'object') {
    // A struct type without a name leaves no `type` on the object, so its fields are remembered
    // here for `call`, which needs them when the variable is handed to something that fills it.
    shapes.set(whole, type.fields)
    return inOrder(type.fields, whole)
  }
  // A value that already has a type keeps the first one it got.
  if (type.is !== 'named' || isPlain.test(type.name) || whole.type) return made
  // This has to come before the general case, which returns a copy: the wrapper made here is
  // remembered and is the same object at each assertion to that type.
  if (way.isRequest(whole)) return asOwnContext(way, whole, type, scope) ?? made
  if (type.name === 'request.HeaderExtractor') return extractor(way, [...whole.members.values()])
  const meaning = way.tracer.meanings.of(typedIn(scope, type))
  // `var body T`, where that is `struct { Name string }`
  if (meaning.is === 'form') return ofType(way, made, meaning.type, scope)
  // `type tokenFinder []string` may have methods, too.
  const own = meaning.is === 'defined' ? meaning : way.tracer.meanings.find(scope.module, type.name)
  // A type for which neither lookup finds a definition adds nothing, so the value is returned as
  // it came.
  if (own?.is !== 'defined' && own?.is !== 'type') return made
  const { code, module } = own
  const hasMethods = () => [...module.methods.keys()].some((one) => one.startsWith(`${code.name}.`))
  // A named type that is no struct and has no methods, such as `type id string`, would bring
  // neither fields nor behaviour. Methods are keyed as `Type.Method` in the module, hence the
  // search by prefix.
  if (code.sort !== 'class' && code.methods.length === 0 && !hasMethods()) return made
  // The copy is shallow: it shares the `members` map with `whole`, so a field set through either
  // is seen by both. A `reads` function put on one of them later is not.
  return { ...inOrder(code.fields, whole), type: { is: 'type', code, module, statics: new Map() } }
}

/** `impart.HTTPError{http.StatusNotFound, "Nothing here."}.Status` */
function listed(items: readonly Thing[], name: string): Thing | undefined {
  // The items have no field names, so the name asked for must contain "status" or "code", and the
  // first item that reads as a status is taken. For the literal above, `Status` gives 404 and
  // `Message` gives undefined.
  const status = /status|code/i.test(name) ? items.flatMap((one) => statusIn(one) ?? [])[0] : undefined
  return status === undefined ? undefined : plain(Number(status))
}

const baseName = (type: Type): string => (type.is === 'named' ? type.name.split('.').at(-1)! : '')

/** What a type defines under this name: the same on each execution path. */
function ownMember({ tracer }: Way, { code, module }: Located<'type'>, name: string): Value {
  // The table is shared by all ways, so what goes in may depend on the type alone and not on
  // values of the current request.
  const known = membersByType.get(code) ?? new Map<string, Value>()
  membersByType.set(code, known)
  return onceIn(known, name, () =>
    oneOf(tracer.member(tracer.instance({ type: named(code.name), module }), name, module)),
  )
}
/**
 * The keys are weak, so a table can be collected together with the code of its type.
 */
const membersByType = new WeakMap<TypeCode, Map<string, Value>>()

/** Methods, members of embedded structs, and fields that were left out. */
function ofObject(way: Way, of: Of<'object'>, name: string): Thing | undefined {
  if (!of.type) return of.members.has('0') ? listed([...of.members.values()], name) : undefined
  const { code, module } = of.type
  // `type tokenFinder []string` has no fields, but methods.
  const outer = code.sort === 'class' ? undefined : way.tracer.names.methodOf(module, `${code.name}.${name}`)
  // The method runs with fresh names over its module's scope, and `self` binds the receiver to
  // this very object, so that it sees the fields set so far.
  if (outer) return { is: 'function', code: outer.code, names: new Names(outer.scope), self: of }
  const own = ownMember(way, of.type, name)
  // The receiver tells a method declared on this type from one promoted from an embedded struct.
  // As in Go, the type's own method wins over the embedded one.
  const isOwn = own.is === 'function' && own.code.receiver?.type === code.name
  if (own.is === 'function' && isOwn)
    return { is: 'function', code: own.code, names: new Names(own.scope), self: of }
  for (const base of code.bases) {
    const held = of.members.get(baseName(base))
    // An embedded value has the say only if it has something to tell. A bare unknown or a plain
    // nil lets the search go on, so that one silent base does not hide the next one or the
    // promoted method below.
    const found = held && way.member(held, name)
    if (
      found &&
      !(found.is === 'unknown' && !found.isThere) &&
      !(found.is === 'plain' && found.value === undefined && !found.isMissed)
    )
      return found
  }
  if (own.is === 'function') return { is: 'function', code: own.code, names: new Names(own.scope), self: of }
  // A declared field that nobody has set holds Go's zero value, given as a plain undefined. With
  // `...` among the members it may have been set unseen, so it is unknown.
  return code.fields.some((field) => field.name === name) && !of.members.has('...')
    ? plain(undefined)
    : unknown
}

/** `func (c *Context) Page(status int, page Page) error`: whatever it writes, the status says how the request ends. */
const writes =
  /json|xml|html|page|blob|render|respon[ds]|reply|write|send|answer|err(?:or)?(?:s|f|$)|fail|abort|problem/i

/**
 * Typed objects are opened at depths 0, 1 and 2, so a writer up to three members down is found.
 * The limit also ends the walk where objects refer to each other.
 */
const holdsWriter = (way: Way, one: Thing | undefined, depth = 0): boolean =>
  one !== undefined &&
  (one === keptFor(way).writer ||
    (one.is === 'object' &&
      one.type !== undefined &&
      depth < 3 &&
      [...one.members.values()].some((part) => holdsWriter(way, part, depth + 1))))

/** What is handed to it tells nothing of the request, and it gives no error back. */
function isAside(way: Way, to: Of<'function'>, args: Given, self: Thing | undefined): boolean {
  // Texts, functions and typed objects count as being about the request, since they may carry part
  // of it or reach it. A number or boolean that is not missed does not count.
  const isAbout = (one: Thing | undefined): boolean =>
    one !== undefined &&
    (way.isRequest(one) ||
      one === keptFor(way).context ||
      one === keptFor(way).request.members.get('Header') ||
      isError(one) ||
      isMissed(one) ||
      one.is === 'native' ||
      one.is === 'function' ||
      (one.is === 'plain' && typeof one.value === 'string') ||
      (one.is === 'list' && one.items.some(isAbout)) ||
      (one.is === 'object' &&
        (one.type !== undefined ||
          [...one.members.values()].some((part) => part !== one && way.isRequest(part)))))
  const about = [...args, to.self, self]
  // This is settled before the tests below, because a typed receiver that holds the writer counts
  // as being about the request and would end in false. `c.Page(403, page)` is answered with 403
  // here, without a look at the body of `Page`.
  const status = args.find((one) => one.is === 'plain' && typeof one.value === 'number' && statusIn(one))
  if (status && writes.test(to.code.name) && about.some((one) => holdsWriter(way, one)))
    return answer(way, status, args.at(-1))
  // Names nested in other names belong to a closure, which can reach the request without being
  // handed it.
  if (to.names.around instanceof Names || about.some(isAbout)) return false
  // `func forUsers(settings *Settings) Level { return Users }`
  const { body, returns } = to.code
  if (body.length <= 1) return false
  // `func isTest() bool`
  if (args.length === 0 && returns?.is === 'named' && returns.name === 'bool' && body.length < 6) return false
  // A returned handler or function may still turn the visitor away later, just as an error may, so
  // calls that give one are not put aside.
  return !/error|Handler|"function"/i.test(written(returns))
}

/** What is kept is not what this request has sent, though it may be of the same type. */
const fromStore = /(?:^|\.)(?:Get|First|Find|Take|Last|One|Select|Load|(?:Struct)?Scan)\w*$/

/** `db.First(&user, token)`: what was empty is read there, or missing where the token is. */
function fill(
  way: Way,
  one: Of<'object'>,
  fields: readonly Field[],
  { args, path }: Pick<ForeignCall, 'args' | 'path'>,
): void {
  // This is settled at the time of the call, while `reads` runs when a field is asked for. After
  // `db.First(&user, token)` with a missing token, `user.Name` is missing; with a known id it is
  // unknown, as it comes from the store. After `c.BindJSON(&order)`, `order.Name` is read as part
  // of the body. Names that are no fields give undefined.
  const lacks = args.some(isMissing)
  one.reads = (name) =>
    fields.some((field) => field.name === name)
      ? lacks
        ? missing
        : fromStore.test(path)
          ? unknown
          : way.read('body', name, fields)
      : undefined
}

const panics = /\.(?:(?:Panic|Fatal)(?:f|ln)?|Bomb)$/
/**
 * This is tested on the receiver of `MatchString`, which is itself the result of a call, so its
 * path ends in `()`.
 */
const compiles = /^regexp\.(?:Must)?Compile(?:POSIX)?\(\)$/
const ofTexts = /^(?:strings|bytes|path|filepath|url|base64\.\w+|hex)\./
const asksText = /\.(?:Has(?:Prefix|Suffix)|Contains\w*|EqualFold|Equal)$/
const converts = /^(?:strconv\.(?:Atoi|Parse\w+)|time\.Parse\w*)$/
const renews = /^(?:Renew|Refresh|Rotate|Regenerate)(?:Token|Session|ID)?$/
const readsJson = /^(?:\w*json|jsoniter|sonic)\.Unmarshal\w*$/
const checksOne = /(?:^|\.)Var(?:Ctx)?$/
const checksFields = /\bvalidation\.(?:Field|Validate(?:Struct)?(?:WithContext)?)$/
const isRequired = (rule: Thing): boolean => /\bvalidation\.(?:Required|NotNil)$/.test(said(rule))
const parsesToken = /\bjwt\.(?:Parse|Verify|Validate|Decode)\w*$/
/** Functions that compare a credential with the right one. */
const comparesKeys = /^(?:subtle\.ConstantTimeCompare|hmac\.Equal|bytes\.Equal)$/
/** Of the standard library, which refuses nobody. */
const writesStreams = /^(?:csv|zip|tar|gzip|bufio|xml|png|jpeg)\.\w+$/
/** `doors.Allows(w, r)` */
const mayRefuse = /allow|check|guard|permi|access|verif|valid|ensure|require/i
const asksStore = /^(?:Count|List|All|Find|Select|Query|Delete|Create|Update|Insert|Save)/
/** `web.BindAndValidate(c, &order)` */
const readsInput = /^(?:Should|Must)?(?:Bind|Decode|Parse|Read|Unmarshal)/
const decodes = /(?:Decode|Unmarshal|BodyParser|Bind(?:JSON)?)$/
/** These tell which route was found, or write what others answer. */
const tellsRoute = /^(?:mux\.(?:CurrentRoute|Vars)|chi\.(?:RouteContext|URLParam\w*))$/
const wrapsWriter = /^(?:\w+\.)?NewWrapResponseWriter$/
/**
 * The type must be called just that: `http.HandlerFunc` and `http.Handler.ServeHTTP` fit,
 * `shop.LoginHandler` does not.
 */
const toNext = /^(?:[\w-]+\.)?Handler(?:Func)?(?:\.ServeHTTP)?$/

/** `viper.GetBool("auth.disabled")`, `os.Getenv("SHOP_DISABLE_AUTH")`: nobody leaves that on. */
const readsSetting = /^(?:viper|os|config|conf|cfg|env|settings?)\.(?:Get\w*|LookupEnv|Bool)$/i
/**
 * Both word orders are covered: `SHOP_DISABLE_AUTH` fits the first half, `auth.disabled` the
 * second, which has to end the key.
 */
const turnsOff = /(?:disable|skip|bypass|no)[-_.]?auth|auth\w*[-_.](?:disabled?|off|skip|bypass)$/i

/**
 * The tests run from top to bottom and the first that fits decides, so moving one changes the
 * outcome for paths that fit several. Undefined means that nothing is modelled for the call, while
 * `unknown` is an answer: a result of which nothing can be told.
 */
function call(way: Way, { to, path, args, self }: ForeignCall): Thing | undefined {
  const kept = keptFor(way)
  const [first = unknown, second = unknown] = args
  if (readsSetting.test(path) && turnsOff.test(textIn(first) ?? '')) return plain(undefined)
  // A call may fill the objects it is given, so their fields are wired up before the call itself
  // is judged. `context.WithValue` and the next handler merely pass objects on, and rewiring them
  // there would hide what they hold.
  for (const one of path === 'context.WithValue' || toNext.test(path) ? [] : args) {
    if (one.is !== 'object' || way.isRequest(one)) continue
    const fields = one.type?.code.fields ?? shapes.get(one)
    if (fields) fill(way, one, fields, { args, path })
    // `var order map[string]any`
    else if (decodes.test(path)) one.reads = (name) => way.read('body', name)
  }
  // `users.Delete(ctx, session, id)`, where middleware has let strangers in: it may refuse them by what it was given.
  const isOfContext = (one: Thing) => one.is === 'object' && [...kept.values.values()].includes(one)
  if (way.isLast && args.some(isOfContext)) way.isUnsure = true
  // `request.AuthorizationHeaderExtractor.ExtractToken(r)`
  if (path.endsWith('.ExtractToken') && way.isRequest(first))
    return listOf(way.look('header', 'Authorization'), lost)
  // `check := provider.Middleware(); check(c)`
  if (to && args.length === 1 && way.isRequest(first) && mayAsk.test(`${path} ${to.maker ?? ''}`))
    return way.meet(
      to,
      native(() => unknown),
    )
  // `next.ServeHTTP(w, r)`, `next(c)`: the one that middleware was made with.
  if (to && toNext.test(path) && to.data === undefined && first.is !== 'function')
    return way.call(kept.next, args)
  if (/(?:^|\.)ServeHTTP$/.test(path) && second === kept.request) {
    // `signedIn(show).ServeHTTP(w, r)`
    if (self?.is === 'function' || self?.is === 'native') return way.call(self, args)
    // What it was put around is a router, which comes next.
    if (!way.isLast) return way.call(kept.next, [])
  }
  if (ofTexts.test(path)) {
    // An absent text stays absent through functions such as `strings.TrimPrefix`, and questions
    // such as `strings.HasPrefix(token, "Bearer ")` are answered with false. `strings.Cut` has
    // three results, so it gives two missing parts and false for whether the separator was found.
    if (args.some(isMissing))
      return path.endsWith('.Cut')
        ? listOf(missing, missing, decided(false))
        : asksText.test(path)
          ? decided(false)
          : missing
    return first.is === 'plain'
      ? callText(String(first.value ?? ''), path.split('.').at(-1)!, args.slice(1))
      : undefined
  }
  // `log.Panic(err)`, `errorx.Bomb(http.StatusUnauthorized, "Who?")`
  if (panics.test(path)) throw new Thrown(errorOf(path, args))
  // `free.MatchString(r.URL.Path)`
  const pattern = to?.self?.is === 'outside' && compiles.test(to.self.path) ? to.self.args?.[0] : undefined
  if (pattern && /\.Match(?:String)?$/.test(path)) {
    // Unless both the pattern and the text are known, nothing is decided here and the tests below
    // go on. In this block `said` is the text of the pattern and hides the imported function of
    // that name.
    const [said, text] = [plainTextOf(pattern), textIn(first)]
    if (said !== undefined && text !== undefined) return tested(fitting(said)?.(text))
  }
  // An empty text is no number and no time.
  if (converts.test(path) && args.some(isMissing)) return listOf(missing, lost)
  // Nor JSON: `json.Unmarshal([]byte(c.Query("filter")), &filter)`
  if (way.incomplete && readsJson.test(path) && isMissing(first)) return lost
  // An empty address is no error, but it has no scheme and no host.
  if (way.incomplete && path === 'url.Parse' && isMissing(first)) return listOf(missing, plain(null))
  // `validate.Var(order.Name, "required,email")`
  if (way.incomplete && checksOne.test(path) && isMissing(first))
    return /omitempty|omitnil/.test(textIn(second) ?? 'omitempty') ? plain(null) : lost
  // `validation.ValidateStruct(&order, validation.Field(&order.Name, validation.Required))`: only that rule wants something.
  if (way.incomplete && checksFields.test(path)) {
    // The rules are nested calls, judged from the inside out: `validation.Field` gives `lost` for
    // a missing value with a `Required` rule, and `ValidateStruct` then finds that `lost` among
    // its own arguments and fails as well.
    const isLacking = args.includes(lost) || (isMissing(first) && args.slice(1).some(isRequired))
    return isLacking ? lost : plain(null)
  }
  // Nor is it a token: `jwt.ParseSigned(c.PostForm("page_token"), keys)`
  if (way.incomplete && parsesToken.test(path) && args.some(isMissing)) return listOf(missing, lost)
  if (writesStreams.test(path) || tellsRoute.test(path)) return unknown
  // The wrapped writer is represented by the writer itself, so that comparisons with `kept.writer`
  // still hold afterwards.
  if (wrapsWriter.test(path)) return first
  if (comparesKeys.test(path)) return args.some(isMissing) ? decided(false) : undefined
  // True if the call gets something it can answer with: the writer, or a request object other than
  // the plain `*http.Request`, such as the context of a framework.
  const isWritten =
    args.includes(kept.writer) || args.some((one) => way.isRequest(one) && one !== kept.request)
  switch (path) {
    case 'len':
      // The length is 0, so `len(token) == 0` can be decided, and the mark keeps the reason: the
      // value was missed.
      if (isMissing(first)) return { ...plain(0), isMissed: true }
      // `problems := map[string]string{}`
      if (first.is === 'object' && !first.type && !first.reads && !first.members.has('...'))
        return plain(first.members.size)
      return first.is === 'list'
        ? plain(first.items.length)
        : typeof textIn(first) === 'string'
          ? plain(textIn(first)!.length)
          : undefined
    case 'string':
    case 'http.Handler':
    case 'http.HandlerFunc':
    case '[:]':
    case 'new':
    case 'uuid.Parse':
    case 'uuid.FromString':
      // Conversions such as `string(token)` and `http.HandlerFunc(show)` give back the argument
      // itself, so a function can still be called and a missing value stays missing. A missing id
      // cannot be parsed, which gives a value and an error.
      return path.startsWith('uuid') && isMissing(first) ? listOf(first, lost) : first
    case 'append':
      // This makes a new list and leaves the old one as it was. A first argument that is no list,
      // such as nil, counts as empty.
      return { is: 'list', items: [...(first.is === 'list' ? first.items : []), ...args.slice(1)] }
    case 'panic':
      throw new Thrown(first.is === 'object' ? first : errorOf('panic', args))
    case 'recover':
      return plain(null)
    case 'errors.New':
    case 'fmt.Errorf':
      return madeError(errorOf(path, args))
    case 'errors.Is':
    case 'errors.As':
      // `errors.Is(err, http.ErrNoCookie)` is true after a missing cookie, as `kept` gives the
      // same `lost` for that name.
      if (first === lost && second === lost) return decided(true)
      // `var wrong APIError; if errors.As(err, &wrong) { write(w, wrong.Status) }`
      if (way.incomplete && path === 'errors.As' && first.is === 'object' && second.is === 'object')
        if (first.type && first.type.code === second.type?.code) {
          // The members are copied into the existing object, because the variable in the handler
          // already refers to it.
          for (const [name, value] of first.members) second.members.set(name, value)
          return plain(true)
        }
      // A token that isn't there hasn't expired.
      if (first === lost && /expired|invalid|malformed|revoked/i.test(said(second))) return decided(false)
      if (first.is === 'started' && second.is === 'started' && first.value === second.value)
        return plain(true)
      // A plain value is no error that could match, nil above all, so the answer is false. For a
      // missed value it may go either way.
      return first.is === 'plain' ? plain(false) : isMissed(first) ? mayMiss : unknown
    case 'context.WithValue':
      if (said(second) === 'render.StatusCtxKey') kept.status = args[2]
      // Values are kept beside the context, and the same context is returned, so later comparisons
      // with `kept.context` still hold.
      keep(way, second, args[2] ?? unknown)
      return first
    case 'context.WithTimeout':
    case 'context.WithCancel':
      return listOf(first, unknown)
    case 'json.NewEncoder':
      // The status is read when `Encode` runs and not when the encoder is made, so a
      // `render.Status` in between still counts.
      return first === kept.writer
        ? objectOf({ Encode: native(([body]) => answer(way, kept.status, body)), '...': unknown })
        : undefined
    case 'http.Error':
      return answer(way, args[2], second)
    case 'http.NotFound':
      return answer(way, plain(404))
    case 'http.Redirect':
      return redirect(way, args[2])
    case 'http.SetCookie': {
      const [name, age] = ['Name', 'MaxAge'].map((one) =>
        second.is === 'object' ? second.members.get(one) : none,
      )
      // A negative `MaxAge` deletes a cookie, so `MaxAge: -1` hands out nothing. Without a
      // `MaxAge`, or with 0 or more, the cookie counts as given to the visitor.
      if (!(age?.is === 'plain' && Number(age.value) < 0)) way.handOut(textIn(name) ?? '')
      return unknown
    }
    case 'http.MaxBytesReader':
      return unknown
    case 'render.Status':
      kept.status = second
      return unknown
    case 'sessions.Default':
      return sessionOf(way, sessionCookie(way.tracer))
    case 'jwtauth.FromContext':
    case 'jwtauth.VerifyRequest':
      // By default the package takes a token from the bearer header or from a cookie called `jwt`,
      // so both are noted, unless a sign-in is known already.
      if (way.signIns.length === 0) way.signIns.push(signInBy('bearerAuth'), signInWithCookie('jwt'))
      return listOf(way.look('header', 'Authorization'), missing, lost)
    case 'request.ParseFromRequest':
      // Both lookups are made for their effect on `way`; their results are dropped, since the
      // token is missing in either case.
      if (second.is !== 'object') way.look('header', 'Authorization')
      else way.call(way.member(second, 'ExtractToken'), [first])
      return listOf(missing, lost)
    case 'slices.Contains':
      return first.is === 'list' ? isAmong(second, first.items) : unknown
    case 'fmt.Sprintf': {
      // The texts fill the placeholders from left to right: `"user:%s"` with `ada` gives
      // `user:ada`. If one of them is not known, the result is `missing` where an argument is
      // missing, and otherwise a text of which just the existence is known.
      const said = args.slice(1).map(textIn)
      if (said.includes(undefined)) return args.some(isMissing) ? missing : something
      return plain(String(textIn(first)).replace(/%[sdvq]/g, () => said.shift() ?? ''))
    }
    case 'echo.NewHTTPError':
    case 'fiber.NewError':
    case 'huma.NewError':
      return madeError(objectOf({ status: first, message: second }))
  }
  // The status is part of the function's name: `huma.Error403Forbidden("No")` gives an error with
  // 403.
  if (/^huma\.Error\d+/.test(path))
    return madeError(objectOf({ status: plain(Number(/\d+/.exec(path)![0])) }))
  const method = path.split('.').at(-1)!
  // `errors.Wrap(err, "no token")`
  if (/^\w*errors\.(?:Wrap|With)/.test(path)) return first
  // `store.Get(r, "visitor")`, `session.Get("visitor", c)`
  if (/^(?:Get|New)$/.test(method) && args.length === 2 && args.some((one) => way.isRequest(one)))
    return listOf(sessionOf(way, textIn(way.isRequest(first) ? second : first)), plain(null))
  // `sessions.Acquire(ctx, c, c)`
  const isAsked = args.some((one) => way.isRequest(one) && one !== kept.writer)
  if (
    isAsked &&
    /^(?:Acquire|Start|Load|Get|Read)?(?:Session)?$/.test(method) &&
    /sess|^Acquire$/i.test(path)
  )
    return listOf(sessionOf(way, sessionCookie(way.tracer)), plain(null))
  if (path === 'session.FromContext') return sessionOf(way, sessionCookie(way.tracer))
  // `sessions.GetString(r.Context(), "user")`
  if (
    /^(?:Get\w*|Exists|Pop\w*)$/.test(method) &&
    first === kept.context &&
    /ession/.test(`${path} ${to?.self?.is === 'outside' ? to.self.path : ''}`)
  )
    return way.call(way.member(sessionOf(way, sessionCookie(way.tracer)), 'Get'), args)
  // `sessions.RenewToken(r.Context())` gives a visitor another one.
  if (renews.test(method) && first === kept.context && args.length === 1) return unknown
  // `account.Of(r.Context())`: what middleware of a package has found.
  // `users.Count(ctx)` asks a database.
  const isOfVisitor = first === kept.context && args.length === 1 && !asksStore.test(method)
  if (isOfVisitor && showsWho.test(path) && !isForOthers.test(path)) return way.look('user', path)
  const isNext = (one: Thing) =>
    one.is === 'started' && one.value.is === 'outside' && toNext.test(one.value.path)
  // A handler value from outside among the arguments stands for the next handler. Without one, the
  // last function handed over is taken as what runs afterwards.
  const then = args.some(isNext) ? kept.next : args.findLast(({ is }) => is === 'function' || is === 'native')
  if (isWritten && then && path !== '') {
    // `agent.CheckAuth(w, r, func(w, r) { … })`
    way.isUnsure ||= !isHarmless(path) && !wraps.test(method)
    return way.call(then, [kept.writer, kept.request])
  }
  if (isWritten) {
    // `fail(c, CodeUnauthorized)`
    if (way.isForWho && refusal.test(`${path} ${args.map(said).join(' ')}`)) throw new End('refused', '401')
    // The first argument that reads as a status gives the status and the last one the body:
    // `send(c, 404, page)` answers 404 with `page`.
    const status = args.find((one) => statusIn(one) !== undefined)
    if (status) return answer(way, status, args.at(-1))
    const writes =
      /^(?:F?print\w*|WriteString|Copy\w*|Execute\w*|Render\w*|JSON\w*|XML|HTML|Text|PlainText|Data|Respond|ServeFile\w*|ServeContent|Write\w*)$/i
    // No argument is a status here, so one set earlier comes first, and then one that an error
    // among the arguments carries.
    if (writes.test(method)) return answer(way, kept.status ?? statusOf(args), args.at(-1))
  }
  // What is asked of a missing value is missing too, which carries the absence through a chain of
  // calls.
  if (self !== undefined && isMissing(self)) return self
  // `sessionOf(key) == nil`
  if (args.some(isMissing)) return showsWho.test(method) ? missing : undefined
  if (isAsked && readsInput.test(method) && !showsWho.test(path)) return unknown
  // Calls that could tell who the visitor is or refuse them are left without a model, so that no
  // harmless result is made up for them.
  if ((!isWritten && !isAsked) || showsWho.test(path) || mayRefuse.test(method)) return undefined
  // Contexts go to each package that may take long, whatever that does.
  way.isShown ||= !/context$/i.test(method) && !isHarmless(path)
  // A result drawn from the whole request gets the shared `ofRequest`, which keeps `results` from
  // assuming on the last way that the call went well.
  return args.includes(kept.request) ? ofRequest : unknown
}

/** `render.Render(w, r, NotSignedIn())` */
const statusOf = (args: Given): Thing | undefined => {
  const said = args.flatMap((one) => statusOfError(one) ?? [])[0]
  return said === undefined ? undefined : plain(Number(said))
}

/** The fields that are added to: `m.openPaths = append(m.openPaths, path)`. */
const fieldsAddedTo = once(
  ({ program }: Tracing) =>
    new Set(
      program.paths
        .filter((path) => path.endsWith('.go'))
        .flatMap((path) => [
          ...program.excerpt(path, 1, Number.POSITIVE_INFINITY).matchAll(/\.(\w+) = append\(/g),
        ])
        .map(([, name]) => name!),
    ),
)

export const goLanguage: Language = {
  hasZeros: true,
  // Names alone are compared: `m.openPaths = append(` in one Go file of the program marks a field
  // `openPaths` of whatever type.
  isFilledLater: ({ tracer }, name) => fieldsAddedTo(tracer).has(name),
  results,
  ofType,
  implemented,
  ofObject,
  ofList: listed,
  isAside,
  call,
  gives: checkedByTable,
  meet: meetPackaged,
  kept(_, path) {
    if (path === 'http.ErrNoCookie') return lost
    // `http.StatusNotFound` leaves `NotFound`, which gives the plain number 404. A name without a
    // known code gives undefined.
    const status = /^(?:http|fiber|iris)\.Status([A-Z]\w+)$/.exec(path)?.[1]
    const code = status && statusNamed(status)
    return code ? plain(Number(code)) : undefined
  },
  // The patterns are tried in order, from settings to people: `login_required` reads as unset,
  // `requireAuth` as something that is set, and a name such as `currentUser` is looked up as the
  // visitor if `showsWho` agrees and `isForOthers` does not.
  named: (way, name) =>
    // Most installations let nobody do without a sign-in, and show what is public to all.
    /(?:log_?in|sign_?in)_?required|require_?sign_?in|^private(?:_?mode)?$|auto_?log_?in|anonymous_?(?:user|access)|^no_?auth$|(?:disable|skip|bypass)\w*auth|^(?:is_?)?demo(?:_?mode)?$/i.test(
      name,
    )
      ? plain(undefined)
      : // `if settings.RequireAuth { … }`
        /^(?:require|need)s?_?auth$|auth_?required$/i.test(name)
        ? something
        : /^(?:current|auth\w*|logged_?in)_?user$/i.test(name) &&
            !isForOthers.test(name) &&
            showsWho.test(name)
          ? way.look('user', name)
          : undefined,
  // Without a known session cookie there is no sign-in to name, so the result is undefined.
  session(tracer) {
    const cookie = sessionCookie(tracer)
    return cookie ? signInWithCookie(cookie) : undefined
  },
}
