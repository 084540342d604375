/*
 * Works out what a call to a Go package means for a request that is being followed: a value, an
 * error, or the end of the request. `call` tries its steps in a fixed order, and the first that
 * gives something decides; undefined at the end says that nothing is known. Answers, refusals and
 * panics leave by throwing `End` or `Thrown`, so nothing after them runs. The steps share what
 * `keptFor(way)` holds (writer, request, context, status, stored values) and leave marks on `way`,
 * such as `isUnsure` and `isShown`.
 */
import type { Field } from '../../../code'
import { sessionCookie } from '../../../libraries/script-sessions'
import { fitting } from '../../../program/fitting-pattern'
import { plainTextOf } from '../../../program/values'
import { End, Thrown } from '../../../sign-in/anonymous/ends'
import { errorOf } from '../../../sign-in/anonymous/foreign'
import { callText, isAmong } from '../../../sign-in/anonymous/texts'
import {
  decided,
  type Given,
  isMissed,
  isMissing,
  mayMiss,
  missing,
  native,
  type Of,
  objectOf,
  plain,
  something,
  type Thing,
  tested,
  textIn,
  unknown,
} from '../../../sign-in/anonymous/things'
import type { ForeignCall, Way } from '../../../sign-in/anonymous/way'
import { isForOthers, isHarmless, mayAsk, wraps } from '../../../sign-in/names'
import { refusal } from '../../../sign-in/refusing'
import { signInBy, signInWithCookie } from '../../../sign-in/sign-ins'
import {
  answer,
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
} from './kept'
import { shapes } from './types'

/**
 * Stands in for a cookie's fields where the cookie is no followed object. As an age it becomes
 * NaN, which is not below 0, so such a cookie still counts as handed out.
 */
const none = plain(undefined)

/** What a package makes of a whole request may go wrong because of who sends it. */
export const ofRequest: Thing = { is: 'unknown' }

/** What is kept is not what this request has sent, though it may be of the same type. */
const fromStore = /(?:^|\.)(?:Get|First|Find|Take|Last|One|Select|Load|(?:Struct)?Scan)\w*$/

/** `db.First(&user, token)`: what was empty is read there, or missing where the token is. */
function fill(
  way: Way,
  one: Of<'object'>,
  fields: readonly Field[],
  { args, path }: Pick<ForeignCall, 'args' | 'path'>,
): void {
  // Settled once, at the time of the call, and then true of whatever is read from the object
  // later.
  const lacks = args.some(isMissing)
  // Replaces the way the object was read before. A missing argument outweighs the store:
  // `db.First(&user, token)` without a token leaves `user.Name` missing, not unknown. Names that
  // are no field give undefined.
  one.reads = (name) =>
    fields.some((field) => field.name === name)
      ? lacks
        ? missing
        : fromStore.test(path)
          ? unknown
          : way.read('body', name, fields)
      : undefined
}

/**
 * The dot is required, so the bare `panic` of the language is left to `byPath`.
 */
const panics = /\.(?:(?:Panic|Fatal)(?:f|ln)?|Bomb)$/
/**
 * Ends in `()` because it is matched against the path of what the compiling call gave, not of the
 * function itself.
 */
const compiles = /^regexp\.(?:Must)?Compile(?:POSIX)?\(\)$/
const ofTexts = /^(?:strings|bytes|path|filepath|url|base64\.\w+|hex)\./
/**
 * Questions with yes or no for an answer: with a missing text they give false, where other text
 * functions give a missing text.
 */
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
/**
 * Tested against the last part of a path only, so that `users.Count(ctx)` is not taken for a look
 * at who is signed in, though `users` sounds like it.
 */
const asksStore = /^(?:Count|List|All|Find|Select|Query|Delete|Create|Update|Insert|Save)/
/** `web.BindAndValidate(c, &order)` */
const readsInput = /^(?:Should|Must)?(?:Bind|Decode|Parse|Read|Unmarshal)/
/**
 * Needed only where the fields of the target are not known, as with a map: then the name of the
 * function must show that the body is read into it.
 */
const decodes = /(?:Decode|Unmarshal|BodyParser|Bind(?:JSON)?)$/
/** These tell which route was found, or write what others answer. */
const tellsRoute = /^(?:mux\.(?:CurrentRoute|Vars)|chi\.(?:RouteContext|URLParam\w*))$/
/**
 * The wrapper is treated as the writer itself. Later steps compare writers by identity, so a new
 * thing here would hide the answers written through it.
 */
const wrapsWriter = /^(?:\w+\.)?NewWrapResponseWriter$/
const writes =
  /^(?:F?print\w*|WriteString|Copy\w*|Execute\w*|Render\w*|JSON\w*|XML|HTML|Text|PlainText|Data|Respond|ServeFile\w*|ServeContent|Write\w*)$/i
const toNext = /^(?:[\w-]+\.)?Handler(?:Func)?(?:\.ServeHTTP)?$/

/** `viper.GetBool("auth.disabled")`, `os.Getenv("SHOP_DISABLE_AUTH")`: nobody leaves that on. */
const readsSetting = /^(?:viper|os|config|conf|cfg|env|settings?)\.(?:Get\w*|LookupEnv|Bool)$/i
/**
 * Either the switching-off comes before `auth`, as in `SHOP_DISABLE_AUTH`, or a name with `auth`
 * ends in it, as `auth.disabled` does. `auth.enabled` fits neither.
 */
const turnsOff = /(?:disable|skip|bypass|no)[-_.]?auth|auth\w*[-_.](?:disabled?|off|skip|bypass)$/i

/** What a call of a package gives or does: its steps stand in the order in which they decide. */
export function call(way: Way, one: ForeignCall): Thing | undefined {
  const { path, args } = one
  const [first = unknown] = args
  if (readsSetting.test(path) && turnsOff.test(textIn(first) ?? '')) return plain(undefined)
  // Must come before the steps that return or throw, or what `c.Bind(&order)` fills would not be
  // noted for later reads.
  noteFilled(way, one)
  // Comes before `ofWriter`, since `next.ServeHTTP(w, r)` also gets the writer and would be taken
  // for a package that answers.
  const given = ofMiddleware(way, one)
  if (given) return given
  // Final for these packages, even when it gives undefined: no later step sees them.
  if (ofTexts.test(path)) return ofText(one)
  // `log.Panic(err)`, `errorx.Bomb(http.StatusUnauthorized, "Who?")`
  if (panics.test(path)) throw new Thrown(errorOf(path, args))
  // Must precede the general steps: `ofOthers` knows nothing of the error that reading a missing
  // value brings.
  const checked = fittingPattern(one) ?? withoutValue(way, one)
  if (checked) return checked
  // Stops here because `csv.NewWriter(w)` gets the writer, from which `ofOthers` might conclude
  // that the request was shown to something that matters.
  if (writesStreams.test(path) || tellsRoute.test(path)) return unknown
  if (wrapsWriter.test(path)) return first
  if (comparesKeys.test(path)) return args.some(isMissing) ? decided(false) : undefined
  // Own keys only, so that a path like `toString` doesn't find what each object inherits. The
  // entry decides alone, even with undefined.
  if (Object.hasOwn(byPath, path)) return byPath[path]!(way, args)
  if (/^huma\.Error\d+/.test(path))
    return madeError(objectOf({ status: plain(Number(/\d+/.exec(path)![0])) }))
  // `errors.Wrap(err, "no token")`
  if (/^\w*errors\.(?:Wrap|With)/.test(path)) return first
  // Sessions go first, as their names would also pass for a visitor in `ofVisitor`. `ofOthers` is
  // last because it judges by little more than names.
  return ofSession(way, one) ?? ofVisitor(way, one) ?? ofWriter(way, one) ?? ofOthers(way, one)
}

/** What is handed to a package may be filled there: `c.Bind(&order)`. */
function noteFilled(way: Way, { path, args }: ForeignCall): void {
  // These two only pass their arguments on, so nothing is filled there.
  for (const one of path === 'context.WithValue' || toNext.test(path) ? [] : args) {
    if (one.is !== 'object' || way.isRequest(one)) continue
    const fields = one.type?.code.fields ?? shapes.get(one)
    if (fields) fill(way, one, fields, { args, path })
    // `var order map[string]any`
    else if (decodes.test(path)) one.reads = (name) => way.read('body', name)
  }
  // `users.Delete(ctx, session, id)`, where middleware has let strangers in: it may refuse them by what it was given.
  const { values } = keptFor(way)
  // Compared by identity, which works because `find` gives back the very thing that `keep` has
  // stored.
  const isOfContext = (one: Thing) => one.is === 'object' && [...values.values()].includes(one)
  if (way.isLast && args.some(isOfContext)) way.isUnsure = true
}

/** Middleware of a package, and the handler that middleware was made with. */
function ofMiddleware(way: Way, { to, path, args, self }: ForeignCall): Thing | undefined {
  const { next, request } = keptFor(way)
  // For a check that a package has made, the name of its maker counts as well: `check` alone says
  // nothing, `provider.Middleware` does.
  const [first = unknown, second = unknown] = args
  // `check := provider.Middleware(); check(c)`
  if (to && args.length === 1 && way.isRequest(first) && mayAsk.test(`${path} ${to.maker ?? ''}`))
    return way.meet(
      to,
      native(() => unknown),
    )
  // `next.ServeHTTP(w, r)`, `next(c)`
  if (to && toNext.test(path) && to.data === undefined && first.is !== 'function') return way.call(next, args)
  // Only this very request counts, by identity. Other calls go on to the later steps of `call`.
  if (!/(?:^|\.)ServeHTTP$/.test(path) || second !== request) return undefined
  // `signedIn(show).ServeHTTP(w, r)`
  if (self?.is === 'function' || self?.is === 'native') return way.call(self, args)
  // What it was put around is a router, which comes next.
  return way.isLast ? undefined : way.call(next, [])
}

/** `strings.TrimPrefix(header, "Bearer ")` */
function ofText({ path, args }: ForeignCall): Thing | undefined {
  const [first = unknown] = args
  if (!args.some(isMissing))
    return first.is === 'plain'
      ? callText(String(first.value ?? ''), path.split('.').at(-1)!, args.slice(1))
      : undefined
  // `Cut` gives three results: the text before, the text after, and whether the separator was
  // found. A single missing value would not fit `before, after, ok :=`.
  if (path.endsWith('.Cut')) return listOf(missing, missing, decided(false))
  // One missing argument is enough. Without a header, `strings.HasPrefix(header, "Bearer ")` is
  // false, while `strings.TrimPrefix(header, "Bearer ")` stays missing, so that a later check for
  // an empty token still sees why.
  return asksText.test(path) ? decided(false) : missing
}

/** `free.MatchString(r.URL.Path)` */
function fittingPattern({ to, path, args }: ForeignCall): Thing | undefined {
  // The pattern is the first argument of the compiling call that made the receiver, as in
  // `regexp.MustCompile("^/free")`.
  const pattern = to?.self?.is === 'outside' && compiles.test(to.self.path) ? to.self.args?.[0] : undefined
  if (!pattern || !/\.Match(?:String)?$/.test(path)) return undefined
  const [said, text] = [plainTextOf(pattern), textIn(args[0] ?? unknown)]
  // Both the pattern and the text must be known; otherwise the match is left open rather than
  // called false.
  return said === undefined || text === undefined ? undefined : tested(fitting(said)?.(text))
}

/** What comes of reading or checking a value that the request lacks. */
function withoutValue(way: Way, { path, args }: ForeignCall): Thing | undefined {
  const [first = unknown, second = unknown] = args
  // An empty text is no number and no time.
  if (converts.test(path) && args.some(isMissing)) return listOf(missing, lost)
  // Conversions fail on an empty text in any case; what follows holds only while the way is
  // incomplete. In `validate.Var`, a rule whose text is unknown counts as `omitempty`, so that no
  // error is claimed without proof.
  if (!way.incomplete) return undefined
  // Nor JSON: `json.Unmarshal([]byte(c.Query("filter")), &filter)`
  if (readsJson.test(path) && isMissing(first)) return lost
  // `validate.Var(order.Name, "required,email")`
  if (checksOne.test(path) && isMissing(first))
    return /omitempty|omitnil/.test(textIn(second) ?? 'omitempty') ? plain(null) : lost
  // `validation.ValidateStruct(&order, validation.Field(&order.Name, validation.Required))`: only that rule wants something.
  if (checksFields.test(path)) {
    // Errors climb from the inner call to the outer one: with `order.Name` missing,
    // `validation.Field(&order.Name, validation.Required)` gives `lost`, and `ValidateStruct`
    // finds that among its arguments and gives `lost` too. Without `Required` both give nil.
    const isLacking = args.includes(lost) || (isMissing(first) && args.slice(1).some(isRequired))
    return isLacking ? lost : plain(null)
  }
  // Nor is it a token: `jwt.ParseSigned(c.PostForm("page_token"), keys)`
  return parsesToken.test(path) && args.some(isMissing) ? listOf(missing, lost) : undefined
}

type Does = (way: Way, args: Given) => Thing | undefined

/**
 * Hands on the same thing, not a copy, so `string(token)` of a missing token is still missing.
 */
const same: Does = (_, [first = unknown]) => first
const readId: Does = (_, [first = unknown]) => (isMissing(first) ? listOf(first, lost) : first)
/**
 * The member names matter: `statusOfError` looks for `status`, so `echo.NewHTTPError(401, "Who?")`
 * is later read as 401.
 */
const newError: Does = (_, [status = unknown, message = unknown]) => madeError(objectOf({ status, message }))
/**
 * Gives the same context back, since other steps recognize the request's context by identity. The
 * second result is the function that cancels.
 */
const withEnd: Does = (_, [context = unknown]) => listOf(context, unknown)

/**
 * Members are counted only if nothing else can be in the object. One with a type, with `reads` or
 * with `...` may hold more than is listed, so its size stays open.
 */
const lengthOf: Does = (_, [first = unknown]) => {
  // The mark keeps the reason: this 0 is there because the request lacks the value, unlike the 0
  // of an empty list.
  if (isMissing(first)) return { ...plain(0), isMissed: true }
  // `problems := map[string]string{}`
  if (first.is === 'object' && !first.type && !first.reads && !first.members.has('...'))
    return plain(first.members.size)
  if (first.is === 'list') return plain(first.items.length)
  const text = textIn(first)
  return typeof text === 'string' ? plain(text.length) : undefined
}

const isError: Does = (_, [first = unknown, second = unknown]) => {
  if (first === lost && second === lost) return decided(true)
  if (first.is === 'started' && second.is === 'started' && first.value === second.value) return plain(true)
  // A plain value, such as nil, is no error of that kind. An error that comes from something
  // missed may be the one asked for, and of others nothing is known.
  return first.is === 'plain' ? plain(false) : isMissed(first) ? mayMiss : unknown
}

/** `var wrong APIError; if errors.As(err, &wrong) { write(w, wrong.Status) }` */
const asError: Does = (way, args) => {
  const [first = unknown, second = unknown] = args
  const isSame = first.is === 'object' && second.is === 'object' && first.type?.code === second.type?.code
  // Two objects without a type would also pass as the same, hence the check of `first.type`.
  if (!way.incomplete || !isSame || !first.type) return isError(way, args)
  // Written into the target itself, as `errors.As` does through its pointer, so that
  // `wrong.Status` can be read afterwards.
  for (const [name, value] of first.members) second.members.set(name, value)
  return plain(true)
}

const readsJwt: Does = (way) => {
  // Added only if no sign-in is known yet, so those found earlier are not joined by these two.
  if (way.signIns.length === 0) way.signIns.push(signInBy('bearerAuth'), signInWithCookie('jwt'))
  return listOf(way.look('header', 'Authorization'), missing, lost)
}

/** What functions do whose names say it all. */
const byPath: Record<string, Does> = {
  len: lengthOf,
  string: same,
  'http.Handler': same,
  'http.HandlerFunc': same,
  '[:]': same,
  new: same,
  'uuid.Parse': readId,
  'uuid.FromString': readId,
  append: (_, [first, ...more]) => ({
    is: 'list',
    items: [...(first?.is === 'list' ? first.items : []), ...more],
  }),
  // An object is thrown as it is, which keeps a status it may carry; anything else is first made
  // into an error.
  panic: (_, args) => {
    throw new Thrown(args[0]?.is === 'object' ? args[0] : errorOf('panic', args))
  },
  recover: () => plain(null),
  'errors.New': (_, args) => madeError(errorOf('errors.New', args)),
  'fmt.Errorf': (_, args) => madeError(errorOf('fmt.Errorf', args)),
  'errors.Is': isError,
  'errors.As': asError,
  'context.WithValue': (way, [context = unknown, key = unknown, value]) => {
    // Noted as the status too, because a later `render.JSON(w, r, body)` names none and `ofWriter`
    // falls back on this one.
    if (said(key) === 'render.StatusCtxKey') keptFor(way).status = value
    keep(way, key, value ?? unknown)
    return context
  },
  'context.WithTimeout': withEnd,
  'context.WithCancel': withEnd,
  'json.NewEncoder': (way, [writer]) => {
    const kept = keptFor(way)
    // Only an encoder on the response's own writer answers the request. The status is read when
    // `Encode` runs, so one set after the encoder was made still counts.
    return writer === kept.writer
      ? objectOf({ Encode: native(([body]) => answer(way, kept.status, body)), '...': unknown })
      : undefined
  },
  'http.Error': (way, [, message = unknown, status]) => answer(way, status, message),
  'http.NotFound': (way) => answer(way, plain(404)),
  'render.NoContent': (way) => answer(way, plain(204)),
  'http.Redirect': (way, [, , to]) => redirect(way, to),
  'http.SetCookie': (way, [, cookie]) => {
    const [name, age] = ['Name', 'MaxAge'].map((one) =>
      cookie?.is === 'object' ? cookie.members.get(one) : none,
    )
    // A negative `MaxAge` tells the browser to delete the cookie, so `MaxAge: -1` hands out
    // nothing.
    if (!(age?.is === 'plain' && Number(age.value) < 0)) way.handOut(textIn(name) ?? '')
    return unknown
  },
  'http.MaxBytesReader': () => unknown,
  'render.Status': (way, [, status = unknown]) => {
    // Ends nothing yet: after `render.Status(r, 401)`, it is `render.JSON(w, r, body)` that
    // answers, and `answer` makes a refusal of the 401.
    keptFor(way).status = status
    return unknown
  },
  'sessions.Default': (way) => sessionOf(way, sessionCookie(way.tracer)),
  'session.FromContext': (way) => sessionOf(way, sessionCookie(way.tracer)),
  'jwtauth.FromContext': readsJwt,
  'jwtauth.VerifyRequest': readsJwt,
  'request.ParseFromRequest': (way, [request = unknown, extractor]) => {
    // Called for what it looks up on the way; its result is not used, and the token is missing
    // either way.
    if (extractor?.is === 'object') way.call(way.member(extractor, 'ExtractToken'), [request])
    else way.look('header', 'Authorization')
    return listOf(missing, lost)
  },
  'slices.Contains': (_, [all = unknown, one = unknown]) =>
    all.is === 'list' ? isAmong(one, all.items) : unknown,
  'fmt.Sprintf': (_, [form, ...args]) => {
    const parts = args.map(textIn)
    // One part without a known text leaves the whole without one. It is missing if any part is,
    // and otherwise some text that can't be told.
    if (parts.includes(undefined))
      return [form, ...args].some((one) => one && isMissing(one)) ? missing : something
    // Each placeholder takes the next part, so `"%s:%d"` with `a` and `7` gives `a:7`.
    return plain(String(textIn(form)).replace(/%[sdvq]/g, () => parts.shift() ?? ''))
  },
  'echo.NewHTTPError': newError,
  'fiber.NewError': newError,
  'huma.NewError': newError,
}

/** What a package is asked for, with the request at hand. */
const isAskedOf = (way: Way, args: Given): boolean =>
  args.some((one) => way.isRequest(one) && one !== keptFor(way).writer)

/** `store.Get(r, "visitor")`, `sessions.GetString(r.Context(), "user")` */
function ofSession(way: Way, { to, path, args }: ForeignCall): Thing | undefined {
  const [first = unknown, second = unknown] = args
  const method = path.split('.').at(-1)!
  // The request may stand first or second; the other argument names the cookie, `visitor` in
  // `store.Get(r, "visitor")`. The null beside the session says that there was no error.
  if (/^(?:Get|New)$/.test(method) && args.length === 2 && args.some((one) => way.isRequest(one)))
    return listOf(sessionOf(way, textIn(way.isRequest(first) ? second : first)), plain(null))
  // `sessions.Acquire(ctx, c, c)`
  const opens = /^(?:Acquire|Start|Load|Get|Read)?(?:Session)?$/.test(method) && /sess|^Acquire$/i.test(path)
  if (opens && isAskedOf(way, args)) return listOf(sessionOf(way, sessionCookie(way.tracer)), plain(null))
  // What follows is only for functions that take the request's context first.
  if (first !== keptFor(way).context) return undefined
  const isOfSession = /ession/.test(`${path} ${to?.self?.is === 'outside' ? to.self.path : ''}`)
  // All arguments go along, as `Get` of `sessionOf` reads the second if there is one: in
  // `GetString(ctx, "user")` that is `user`, not the context.
  if (/^(?:Get\w*|Exists|Pop\w*)$/.test(method) && isOfSession)
    return way.call(way.member(sessionOf(way, sessionCookie(way.tracer)), 'Get'), args)
  // `sessions.RenewToken(r.Context())` gives a visitor another one.
  return renews.test(method) && args.length === 1 ? unknown : undefined
}

/** `account.Of(r.Context())`: what middleware of a package has found. */
function ofVisitor(way: Way, { path, args }: ForeignCall): Thing | undefined {
  // `users.Count(ctx)` asks a database.
  const isOfVisitor =
    args[0] === keptFor(way).context && args.length === 1 && !asksStore.test(path.split('.').at(-1)!)
  return isOfVisitor && showsWho.test(path) && !isForOthers.test(path) ? way.look('user', path) : undefined
}

const isWrittenBy = (way: Way, args: Given): boolean => {
  const { writer, request } = keptFor(way)
  // A framework's context can write the answer as well, so each thing of the request counts except
  // the plain request, which can only be read.
  return args.includes(writer) || args.some((one) => way.isRequest(one) && one !== request)
}

/** A package that gets what answers the request. */
function ofWriter(way: Way, { path, args }: ForeignCall): Thing | undefined {
  if (!isWrittenBy(way, args)) return undefined
  const { next, request, writer, status: before } = keptFor(way)
  const method = path.split('.').at(-1)!
  const isNext = (one: Thing) =>
    one.is === 'started' && one.value.is === 'outside' && toNext.test(one.value.path)
  // A handler that stands for the next one goes first; failing that, the last function handed over
  // is taken as what runs afterwards.
  const then = args.some(isNext) ? next : args.findLast(({ is }) => is === 'function' || is === 'native')
  if (then && path !== '') {
    // `agent.CheckAuth(w, r, func(w, r) { … })`
    way.isUnsure ||= !isHarmless(path) && !wraps.test(method)
    return way.call(then, [writer, request])
  }
  // `fail(c, CodeUnauthorized)`
  if (way.isForWho && refusal.test(`${path} ${args.map(said).join(' ')}`)) throw new End('refused', '401')
  // A status among the arguments shows an answer whatever the method is called: `c.Reply(403,
  // body)` ends with 403 and `body`.
  const status = args.find((one) => statusIn(one) !== undefined)
  if (status) return answer(way, status, args.at(-1))
  // Without a status in the call, a name that writes must show the answer. A status set before
  // wins over one that an error carries, and with neither `answer` takes 200.
  return writes.test(method) ? answer(way, before ?? statusOf(args), args.at(-1)) : undefined
}

/** All other packages: whether they may refuse the request shows in their names and in what they get. */
function ofOthers(way: Way, { path, args, self }: ForeignCall): Thing | undefined {
  const method = path.split('.').at(-1)!
  // A method of something missing gives something missing, whatever its arguments are.
  if (self !== undefined && isMissing(self)) return self
  // `sessionOf(key) == nil`
  if (args.some(isMissing)) return showsWho.test(method) ? missing : undefined
  const isAsked = isAskedOf(way, args)
  // Reading input is no check of who sends it, so this returns before `isShown` can be set.
  if (isAsked && readsInput.test(method) && !showsWho.test(path)) return unknown
  const isShown = isAsked || isWrittenBy(way, args)
  // Undefined leaves it open for names like `doors.Allows`, which may well refuse the request.
  if (!isShown || showsWho.test(path) || mayRefuse.test(method)) return undefined
  // Contexts go to each package that may take long, whatever that does.
  way.isShown ||= !/context$/i.test(method) && !isHarmless(path)
  // Only what gets the whole request may go wrong because of its sender; what gets just the writer
  // or the context is merely unknown.
  return args.includes(keptFor(way).request) ? ofRequest : unknown
}

/** `render.Render(w, r, NotSignedIn())` */
const statusOf = (args: Given): Thing | undefined => {
  // The first argument that yields a status decides: if `NotSignedIn()` carries 401,
  // `render.Render(w, r, NotSignedIn())` answers with that.
  const said = args.flatMap((one) => statusOfError(one) ?? [])[0]
  return said === undefined ? undefined : plain(Number(said))
}
