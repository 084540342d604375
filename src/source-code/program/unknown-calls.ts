import type { FunctionCode } from '../code'
import type { LanguageId } from '../languages/languages'
import { isHarmless } from '../sign-in/names'
import type { Following } from './following'
import type { Members } from './members'
import type { Call, Native } from './natives'
import { refuses } from './overloads'
import {
  Input,
  type Located,
  type Outside,
  oneOf,
  outside,
  takeWhole,
  textOf,
  type Value,
  wholesIn,
} from './values'

export interface Followed {
  /** The function that we are in. */
  readonly running: FunctionCode | undefined
  readonly followed: ReadonlySet<FunctionCode>
  follow(to: Located<'function'>, call: Call): Value
}

/** Calls of functions whose code is not here: what they do is told by their names, and by what they are given. */
export class UnknownCalls {
  constructor(
    private readonly tracer: Following,
    private readonly members: Members,
    private readonly natives: ReadonlyMap<string, Native>,
    private readonly calls: Followed,
  ) {}

  /** A function without known code: it may call the functions it is given, and may read the request unseen. */
  call(to: Outside | undefined, call: Call): Value {
    const { self: extended } = call
    if (to && extended && call.module.language === 'csharp') {
      const args = [extended, ...call.args]
      const all = this.tracer.names.methods.extensions(call.module, lastOf(to.path))
      const extension =
        all.length === 1
          ? all[0]
          : all.find((one) => takesAsMany(one, args.length) && !refuses(this.tracer, one, args))
      if (extension) return this.tracer.invoke(extension, { ...call, self: undefined, args })
    }
    // `server.GET("/users", web.Handle(list))`: what a package puts around a framework keeps the names of its methods.
    const isAdding = call.module.language === 'go' && to?.self && textOf(call.args[0])?.startsWith('/')
    const added = isAdding ? this.tracer.native(`around.${lastOf(to.path)}`, call) : undefined
    if (added) return added
    // `request.body.getReader()`
    if (call.module.language === 'javascript' && call.self?.is === 'input')
      for (const whole of wholesIn(call.self)) whole.isPassedOn = true
    const { header } = this.tracer.contract
    const isScript = call.module.language === 'javascript'
    // `auth.api.getSession({ headers: request.headers })` looks for no header that a contract would name.
    const isAside = (whole: Input) => isScript && whole === header && !readsHeaders.test(to?.path ?? '')
    let found: Value | undefined
    for (const arg of [...call.args, ...call.named.values()]) {
      const one = oneOf(arg)
      // `log.debug('Got %o', request.body)` does nothing with it.
      const isLogged = to !== undefined && logs.test(to.path)
      const isCounted = one.is === 'input' && !one.input.isPart && to !== undefined && counts.test(to.path)
      if (one.is === 'input') one.input.isPassedOn ||= !isLogged && !isCounted && !isAside(one.input)
      if (call.module.language === 'java') leaveOpen(one)
      else if (call.module.language === 'go' && !isLogged) takeWhole(one)
      else if (isScript && !isLogged && !this.tracer.isStarting)
        for (const whole of wholesIn(one)) whole.isPassedOn ||= !isAside(whole)
      if (to && fills.test(to.path)) this.members.doubt(one)
      // `log.NameOf(listUsers)`: what waits for requests or jobs does nothing while the program starts.
      const isLater = one.is === 'function' && this.tracer.isStarting && waits(one.code)
      // `@command @option('--port') @option('--host')`: each of these gets the same function.
      const isAgain =
        one.is === 'function' &&
        this.tracer.isStarting &&
        one.code.marks.length > 1 &&
        this.calls.followed.has(one.code)
      const isForgotten = call.module.language === 'python' && to !== undefined && forgets.test(to.path)
      if (one.is === 'function' && !isLater && !isAgain && !isForgotten) {
        const given = this.calls.follow(one, this.tracer.callOf([], call.module, call.line))
        if (isScript && to && runsAtOnce.test(to.path)) found = given
      }
      // `service.New(out, fx.Options(…))`: what a package makes of things of another one is known by those.
      if (one.is === 'outside' && one.data)
        this.tracer.native(`${one.path}.handed`, { ...call, self: one, data: to?.path })
      // `install(new ServletModule() { … })`
      const own = one.is === 'object' && call.module.language === 'java' && this.tracer.isStarting
      for (const method of own ? one.members.values() : [])
        if (method.is === 'function' && method.code.hasThis && method.code.parameters.length === 0)
          this.calls.follow({ ...method, self: one }, this.tracer.callOf([], call.module, call.line))
    }
    const name = to && call.module.language === 'go' ? lastOf(to.path) : ''
    this.tracer.contract.isChecked ||= /valid/i.test(name)
    const read = readsBody.test(name)
      ? this.tracer.native('http.Request.read', { ...call, self: to?.self ?? call.self })
      : undefined
    const written = writesJson.test(name) ? this.natives.get('http.ResponseWriter.write')?.(call) : undefined
    if (read ?? written) return read ?? written!
    const { contract } = this.tracer
    const whole = call.args.filter(
      (one) => one.is === 'outside' && contract.handed.has(one.path) && !this.#isPlain(one, call),
    )
    // `pages.FromRequest(r)`
    if (call.module.language === 'go' && whole.length > 0 && readsQuery.test(to?.path ?? ''))
      contract.query.isPassedOn = true
    if (whole.length > 1) {
      contract.isHandedOn = true
      contract.handedTo.add(to?.path ?? '')
    }
    // `c.DataFromReader(200, size, type, file, nil)`
    const isAnswering =
      to?.self?.is === 'outside' && contract.handed.has(to.self.path) && writes.test(lastOf(to.path))
    const isOfError = call.module.language === 'go' && answersError.test(name)
    contract.isShown ||=
      isAnswering ||
      (whole.length > 0 && !isOfError) ||
      call.args.some((one) => one.is === 'input' && one.input.isAbsent)
    // `app.MapGet("/cars", all).RequireSso()`: a framework's own thing, and a method that isn't known.
    const self = to?.self?.is === 'outside' ? to.self : undefined
    const other = self
      ? this.tracer.native(`${self.path}.*`, { ...call, data: lastOf(to!.path) })
      : to?.self && this.members.anyMethod(to.self)?.({ ...call, data: lastOf(to.path), self: to.self })
    if (other) return other
    if (self?.data !== undefined && givesItself[call.module.language]?.test(lastOf(to!.path))) return self
    if (found) return found
    const [first] = call.args
    // A wrapper mostly returns the function that it wraps.
    const isWhole = first?.is === 'function' || (!to && first?.is === 'type')
    const inner = call.args.length === 1 && isWhole ? first : wrappedInGo(call)
    if (inner) return to && inner.is === 'function' ? putWithin(inner, to.path) : inner
    // `const user = await sso.find(req)`: an anonymous request has no user there, either.
    const isOfRequest = whole.length > 0 || call.args.some((one) => one.is === 'input' && one.input.isAbsent)
    if (
      contract.isAnonymous &&
      isOfRequest &&
      call.module.language === 'javascript' &&
      !isHarmless(to?.path ?? '')
    )
      return noUser()
    // `openapi.NewRouter(router, title)`: what a package puts around a part of the framework can do the same.
    const isAround = call.module.language === 'go' && to && /^(?:New|Wrap|Instrument)/.test(lastOf(to.path))
    if (isAround && first?.is === 'outside' && first.data !== undefined) return first
    return outside(`${to?.path.slice(-150) ?? ''}()`, { args: call.args, ...(to?.self && { self: to.self }) })
  }

  /** `doors.Require(show)`, where no more than an interface is known of those doors */
  promised({ code, self }: Located<'function'>, call: Call): Value | undefined {
    const isOne = code.body.length === 0 && /Handler/.test(JSON.stringify(code.returns ?? ''))
    const inner = isOne && self?.is === 'instance' ? wrappedInGo(call) : undefined
    return inner && putWithin(inner, code.name)
  }

  /** `func find(ctx context.Context, id int)` hands on the time that is left, and can't answer with it. */
  #isPlain(context: Value, { scope, module }: Call): boolean {
    const names = module.language === 'go' ? (this.calls.running?.parameters ?? []) : []
    return names.some(
      ({ name, type }) =>
        type?.is === 'named' && type.name === 'context.Context' && scope?.find(name) === context,
    )
  }
}

/** Whether a method can be called with so many arguments. */
const takesAsMany = ({ code: { parameters } }: Located<'function'>, count: number): boolean =>
  (count <= parameters.length || parameters.some(({ rest }) => rest)) &&
  count >= parameters.filter(({ rest, value }) => !rest && !value).length

/** Names that mean an anonymous user. */
function noUser(): Value {
  const input = new Input()
  input.isAbsent = true
  return { is: 'input', input }
}

/** `func(w http.ResponseWriter, r *http.Request)`, `func(c *gin.Context)`, `(req, res) => …`, `(job) => …` */
const waits = ({ parameters }: FunctionCode): boolean =>
  /^(?:_?req(?:uest)?,_?res(?:ponse)?|job)(?:,|$)/.test(parameters.map(({ name }) => name).join()) ||
  parameters.some(({ type }) => {
    const one = type?.is === 'nullable' ? type.of : type
    return (
      one?.is === 'named' &&
      /^(?:http\.(?:ResponseWriter|Request)|(?:gin|echo)\.Context|fiber\.Ctx)$/.test(one.name)
    )
  })

/** `db.transaction((trx) => …)`, `storage.run(context, list)`: these give what the function gives that they call. */
const runsAtOnce =
  /^(?!better-sqlite3).*\.(?:run(?:AndReturn|Promise|InContext|InTransaction|Exclusive|WithContext)?|\$?transaction|inTransaction|with(?:Transaction|Lock|Span)|startActiveSpan)$/

/** Methods of a request's context that send something */
const writes =
  /^(?:Data|File|Render|JSON|HTML|XML|YAML|TOML|Proto|Send|Write|Stream|Blob|Negotiate|Serve|Download|Attachment|Format)/i

/** `webhook.verify(body, request.headers)` */
const readsHeaders = /verif|valid|signature|webhook|pars/i

/** `cache.delete_memoized(list_orders)` calls nothing. */
const forgets = /(?:^|\.)(?:delete|clear|forget|invalidate|remove|disconnect)\w*$/

/** `empty($request->json()->all())` reads no field. */
const counts = /^\\?(?:empty|is_null|isset|blank|filled|is_array)$/

/** `log.debug(…)`, whatever log that is */
export const logs = /(?:^|\.)(?:debug|info|warn|error|trace|silly|verbose)$/

/** Functions with these names write into their arguments. */
const writesJson = /^(?:(?:Write|Respond|Reply|Send|Render|Encode)(?:With)?)?JSON$/i

/** A handler with the name of what was put around it. */
const putWithin = (inner: Located<'function'>, name: string): Value => ({
  ...inner,
  within: [name, ...(inner.within ? [inner.within] : [])].join(' '),
})

/** `doors.Require("fish:read", show)`, `http.TimeoutHandler(show, time.Second, "late")` */
function wrappedInGo({ module, args }: Call): Located<'function'> | undefined {
  if (module.language !== 'go') return undefined
  const takes = (one: Value, part: RegExp): one is Located<'function'> =>
    one.is === 'function' && part.test(JSON.stringify(one.code.parameters))
  const [only, another] = args.filter((one) => takes(one, /"http\.ResponseWriter"/))
  // `chain.Then(show, guards...)` puts others before it.
  const hasGuards = args.some((one) => one !== only && (one.is === 'list' || takes(one, /Handler/)))
  return another || hasGuards ? undefined : only
}

/** `web.ErrHandler(c, err)` answers with the error, and reads no body. */
const answersError =
  /^(?:Handle|Write|Send|Respond|Reply|Abort|Render|Return)?(?:With)?Err(?:or)?(?:s|Handler|Response|JSON)?$/

/** `httpjson.Decode(r, &order)`, `web.BindAndValidate(c, &order)` */
const readsBody =
  /^(?:Decode|(?:Should|Must)?Bind|Read|Parse|Unmarshal)(?:And[A-Z]\w+|\w*(?:JSON|Json|Body))?$/

/** What such functions of packages look for in an address, their names don't tell. */
const readsQuery = /pag(?:e|ing|ina)|quer(?:y|ies)|filter|sort|search/i

const fills = /(?:unmarshal|decode|parse|bind|load|read|scan|fill|assign|merge|env|config)\w*$/i

/** Code that receives a Java object may set more of its members. */
export const leaveOpen = (value: Value): void => {
  const one = oneOf(value)
  if (one.is === 'object' && one.type) one.open = true
}

/** What packages add to a builder gives it back; in C#, `routes.MapHub("/chat")` makes something new. */
const givesItself: Partial<Record<LanguageId, RegExp>> = {
  rust: /^/,
  csharp: /^(?!Map)/,
  // `app.Group("/api").Name("api.")`, `engine.Handler()`
  go: /^(?:Name|With|Set|Enable|Disable|Strict|Handler)/,
}

export const lastOf = (path: string) => path.slice(path.lastIndexOf('.') + 1)
