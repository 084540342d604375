import { type FunctionCode, named, type Type, type TypeCode } from '../code'
import { basicSchema, heldBy, wrappedBy } from './holding'
import { fieldsIn } from './meanings'
import type { Tracing } from './natives'
import { isAsIs } from './shape'
import { isVague } from './vague'
import {
  allOf,
  asOne,
  eitherOf,
  type Input,
  isKnown,
  isNothing,
  list,
  type Module,
  type Outside,
  object,
  oneOf,
  outside,
  type Typed,
  unknown,
  type Value,
} from './values'

/** `request.query as Record<string, unknown>`: which fields there are, only the code that reads them says. */
const takesAnyFields = (type: Type): boolean =>
  (type.is === 'map' && isVague(type.of)) ||
  (type.is === 'named' &&
    (/^(?:\w+\.)?Parsed(?:Qs|UrlQuery)$/.test(type.name) ||
      (type.name === 'Record' && type.of.slice(1).every(isVague))))

const isAlike = (one: Typed, other: Typed): boolean => JSON.stringify(one.type) === JSON.stringify(other.type)

/** The usual names of type parameters. */
const parameter = /^(?:[A-Z]|T[A-Z]\w*)$/

/** Where more types than this are passed as an interface, they say little of it. */
const mostKinds = 3

/** `void MapEndpoint(IEndpointRouteBuilder app)`, `RouterFunction<ServerResponse> endpoint()` */
export const addsRoutes = ({ parameters, returns }: FunctionCode): boolean =>
  [returns, ...parameters.map(({ type }) => type)].some(
    (type) => type?.is === 'named' && /Rout(?:e|er|es|ing)[A-Z]\w*$|WebApplication$/.test(type.name),
  )

/** `type RouteApi interface`, `Register(group *gin.RouterGroup)`, `Handler() []server.Route` */
const tellsRoutes = /Rout|Endpoint|\b(?:gin|echo|chi|mux|fiber)\./

/** `router = Router()`, `this.app = express()` */
const makesRouter = /\b(?:\w*Router|express|[Ff]astify|Hono|Koa|Elysia)(?:<[^()]*>)?\(/

/** What the methods of a router give back, in packages of Go, and what that router is called. */
const routersOfGo = { 'echo.Route': 'echo.Group', 'gin.IRoutes': 'gin.RouterGroup' }

/** `type EchoRouter interface { GET(path string, h echo.HandlerFunc) *echo.Route }` stands for a router of that package. */
function routerLike({ sort, methods }: TypeCode, { language }: Module): Value | undefined {
  const get = language === 'go' && sort === 'interface' && methods.find(({ name }) => name === 'GET')
  const given = get ? JSON.stringify(get.returns ?? '') : ''
  const found = Object.entries(routersOfGo).find(([route]) => given.includes(`"${route}"`))
  return found && outside(found[1])
}

/** What a `T` stands for, which may be the `T` of another type. */
const boundTo = ({ type, bound }: Typed, depth = 0): Type => {
  const held = type.is === 'named' && depth < 5 ? bound?.get(type.name) : undefined
  return held ? boundTo(held, depth + 1) : type
}

/** What is known of values by their types. */
export class Instances {
  /** Values that were passed as an interface, one for each type: in Go, types do not name their interfaces. */
  readonly #handed = new Map<TypeCode, Map<TypeCode, Value>>()

  /** The single instance of a type that adds routes: everything that asks for this type gets the same one. */
  readonly #only = new Map<TypeCode, Value | undefined>()

  constructor(private readonly tracer: Tracing) {}

  /** `constructor(private users: UserRoutes)`: a container makes one instance and injects it everywhere. */
  #served(code: TypeCode, module: Module): Value | undefined {
    if (module.language !== 'javascript' || code.sort !== 'class' || code.abstract) return undefined
    if (this.#only.has(code)) return this.#only.get(code)
    const isServed = this.#holdsRouter(code, module)
    // A class that needs itself while it is being made gets no second instance.
    this.#only.set(code, isServed ? unknown : undefined)
    if (!isServed) return undefined
    const made = this.tracer.call({ is: 'type', code, module, statics: new Map() }, [], module)
    this.#only.set(code, made)
    return made
  }

  #holdsRouter(code: TypeCode, module: Module, depth = 0): boolean {
    if (makesRouter.test(this.tracer.program.excerpt(module.path, code.line, code.lastLine))) return true
    return code.bases.some((type) => {
      const of = this.tracer.meanings.of({ type, module })
      return of.is === 'defined' && depth < 5 && this.#holdsRouter(of.code, of.module, depth + 1)
    })
  }

  /** What came with a request is what the first function takes that gets it, or one of several where a test decides. */
  #handOver(input: Input, typed: Typed): void {
    const { isCertain } = this.tracer
    const before = input.typed
    if (!before) {
      input.typed = typed
      if (!isCertain && typed.module.language === 'javascript') this.#doubted.add(typed)
    } else if (!isCertain && this.#doubted.has(before) && !isAlike(before, typed)) {
      const bound = new Map([before, typed].map((one, at) => [String(at), one]))
      const type: Type = { is: 'either', of: [...bound.keys()].map((name) => named(name)) }
      input.typed = { type, module: typed.module, bound }
      this.#doubted.add(input.typed)
    }
  }
  readonly #doubted = new WeakSet<Typed>()

  /** A value that is said to be of a type: whichever of both tells more. */
  typed(value: Value | undefined, typed: Typed): Value {
    if (value && isAsIs(value)) return value
    if (value?.is === 'either' && typed.type.is === 'tuple') {
      return eitherOf(value.of.map((one) => this.typed(one, typed)))
    }
    const one = oneOf(value)
    if (one.is === 'input') {
      const type = typed.type.is === 'nullable' ? typed.type.of : typed.type
      // Bytes are how it came, whatever stands in them, and so are a text and the nodes that it is read into.
      const { isPart, usual } = one.input
      const isJava = typed.module.language === 'java' && !isPart
      const raw = isJava ? (usual ? allInJava : rawInJava) : /^\[\]byte$/
      const isRaw = type.is === 'named' && raw.test(type.name)
      const isScript = typed.module.language === 'javascript'
      const isOpen = isVague(type) || (isScript && !isPart && takesAnyFields(type))
      if (!isOpen && !isRaw && !one.input.isSaid) this.#handOver(one.input, { ...typed, type })
      return one
    }
    if (value && typed.module.language === 'php' && this.#areWithin(typed, value)) return value
    const handed = one.is === 'outside' && typed.module.language === 'go' ? this.#handedAs(one, typed) : one
    if (handed !== one) return handed
    if (typed.module.language === 'rust') {
      // `let car: Car = found.into()`, `let cars: Vec<Car> = rows.map(Into::into).collect()`
      const isOption = one.is === 'outside' && one.path === 'Option' && !one.data
      const isOpen = one.is === 'list' && one.items.length > 0 && !one.items.some(isKnown)
      // `let user: Option<User> = query("…").fetch_optional(&pool).await?`
      const isCall = one.is === 'outside' && one.data === undefined && one.path.endsWith('()')
      const made = isOption || isOpen || (isCall && this.#isOwn(typed)) ? this.of(typed) : unknown
      if (isKnown(made)) return made
      // `-> Option<Value>` may be any JSON: what the function makes says more.
      if (one.is === 'object' && saysJson(typed.type)) return value ?? unknown
    }
    // `methods: tuple[str, ...] = ()` has none, whatever there may be in others.
    if (one.is === 'list' && one.isTuple && one.items.length === 0) return one
    // A result and its error, each of a type of its own.
    if (one.is === 'list' && typed.type.is === 'tuple' && one.items.length === typed.type.of.length) {
      return this.#tuple(
        typed.type,
        typed.type.of.map((type, index) => this.typed(one.items[index], { ...typed, type })),
      )
    }
    // `async Task<(List<Car> cars, int total)> Find()`
    const held = one.is === 'list' && typed.type.is === 'named' ? typed.type.of[0] : undefined
    if (held?.is === 'tuple' && held.names) return this.typed(one, { ...typed, type: held })
    const isVagueList =
      one.is === 'list' && !one.items.some((item) => /^(?:object|instance)$/.test(oneOf(item).is))
    if (isVagueList && typed.module.language === 'go' && typed.type.is === 'list') {
      const parts = this.#parts({ ...typed, type: typed.type.of })
      if (parts.length > 0) return list(parts)
    }
    const isFilled = !(one.is === 'list' && one.items.length === 0) && !isOpenType(one, typed)
    // `new Answer<object>(car)`, which takes a `T`
    const said = boundTo(typed)
    // `const movie: Movie = await client.get(address)`: what came of several packages' functions says nothing itself.
    const isForeign =
      value?.is === 'either' &&
      typed.module.language === 'javascript' &&
      value.of.every((part) => isNothing(part) || (part.is === 'outside' && part.data === undefined))
    if (value && isKnown(value) && isFilled && !isForeign && one.is !== 'instance' && one.is !== 'shaped') {
      // `{} as Store`: the program fills it elsewhere, so it can do what an instance of that package's type does.
      const isEmpty = one.is === 'object' && one.members.size === 0 && !one.open && !one.like && !one.each
      const thing = isEmpty && typed.module.language === 'javascript' ? this.of(typed) : undefined
      if (thing?.is === 'outside' && thing.data !== undefined) return thing
      // An object of this type keeps what is known of its members.
      if (one.is === 'object') this.#note(one, typed)
      if (one.is === 'object') this.#tellSent(one, typed)
      if (one.is === 'object' && typed.module.language === 'java') this.#fillMap(one, typed)
      if (one.is === 'object' && !isVague(said) && this.#saysMore(typed, one.type)) {
        // `{ user } | { error }`: each of them may come.
        const all = allOf(value).map((each) => (each.is === 'object' ? { ...each, type: typed } : each))
        return eitherOf(all)
      }
      // `Version version = null` has none, and what surely is nothing stays that.
      if (!(one.is === 'constant' && one.value === null && !one.isSure)) return value
    }
    // `private array|string|null $theme = null`: what a store puts there later is unknown.
    const isUnset =
      typed.module.language === 'php' &&
      one.is === 'constant' &&
      one.value === null &&
      !one.isSure &&
      !(typed.type.is === 'named' && /^(?:null|void)$/.test(typed.type.name))
    if (isVague(said)) return isUnset ? unknown : (value ?? unknown)
    // `prefix: string` says less than the default of a setting.
    if (one.is === 'shaped' && Object.hasOwn(one.schema, 'default')) return one
    const made = this.of(typed)
    // `type Middleware func(http.Handler) http.Handler` says no more of a package's function than `func` does.
    if (value && made.is === 'unknown') return isUnset ? unknown : value
    // `Optional<?>` and `T` say less than what is there.
    const isT =
      made.is === 'outside' && parameter.test(made.path) && /java|csharp|rust/.test(typed.module.language)
    // So does `Record<string, any>`.
    const isAnyMap = made.is === 'object' && made.members.size === 0 && isAnyValue(made.each)
    // In PHP, `: JsonResource` says less than one of the program's own, and so does the `@return Response` above most.
    // `Collection|Order $data`: the argument says which of the two it is.
    const isChoice = typed.type.is === 'either' && /^(?:instance|shaped)$/.test(one.is)
    const isPackaged =
      made.is === 'outside' &&
      ((one.is === 'outside' && one.data !== undefined && made.data === undefined) ||
        one.is === 'instance' ||
        (one.is === 'shaped' && made.path.endsWith('Response')))
    const isVaguer = typed.module.language === 'php' && (isChoice || isPackaged)
    const isAny = !isKnown(made) || isT || isAnyMap || isVaguer
    if (value && isKnown(value) && isAny) return isUnset ? unknown : value
    if (made.is === 'instance' && one.is === 'instance' && one.field) return { ...made, field: one.field }
    if (made.is === 'instance' && value?.is === 'instance' && this.#isWithin(made.typed, value.typed))
      return value
    // The arguments that the value was made with are kept.
    return made.is === 'outside' && one.is === 'outside' && one.args
      ? { ...made, args: one.args, maker: one.maker ?? one.path }
      : made
  }

  /** What a framework of Go has handed over, as another type of it: `c.(*Context)`. */
  #handedAs(value: Outside, typed: Typed): Value {
    const type = typed.type.is === 'nullable' ? typed.type.of : typed.type
    const meaning = this.tracer.meanings.of({ ...typed, type })
    if (meaning.is !== 'defined' || meaning.code.sort !== 'class') return value
    // `type Context struct { echo.Context; User *User }` can do all that the framework's own can.
    const held = meaning.code.bases.find((one) => one.is === 'named' && one.name === value.path)
    if (held?.is !== 'named') return value
    const own = { type: named(meaning.code.name), module: meaning.module }
    return { ...object([[held.name.split('.').at(-1)!, value]]), open: true, type: own }
  }

  /** `save({ name: request.body.name })`: what came with the request is what that takes there. */
  #tellSent({ members }: Value & { is: 'object' }, typed: Typed): void {
    const { contract } = this.tracer
    if (typed.module.language !== 'javascript' || !contract.isAnswering || contract.isAnonymous) return
    const sent = [...members].filter(([, one]) => one.is === 'input' && one.input.isPart)
    const meaning = sent.length > 0 ? this.tracer.meanings.of(typed) : undefined
    const fields = (meaning && fieldsIn(meaning)) ?? []
    const around = meaning?.is === 'defined' ? { module: meaning.module, bound: meaning.bound } : typed
    for (const [name, one] of sent) {
      const type = fields.find((field) => field.name === name)?.type
      if (type) this.typed(one, { ...around, type })
    }
  }

  /** `Map<String, Price> prices = Map.of("car", client.find(id))`: its type says what a package has found. */
  #fillMap({ members, type: own }: Value & { is: 'object' }, { type, ...rest }: Typed): void {
    const held = type.is === 'named' && /Map$/.test(type.name) ? type.of[1] : undefined
    if (own || !held || isVague(held)) return
    for (const [name, one] of members) if (!isKnown(one)) members.set(name, this.of({ ...rest, type: held }))
  }

  #note(value: Value & { is: 'object' }, typed: Typed): void {
    if (typed.module.language !== 'go' || !value.type || value.members.size === 0) return
    const meaning = this.tracer.meanings.of(typed)
    if (meaning.is !== 'defined' || meaning.code.sort !== 'interface') return
    const own = this.tracer.meanings.of(value.type)
    if (own.is !== 'defined' || own.code === meaning.code) return
    const known = this.#handed.get(meaning.code) ?? new Map<TypeCode, Value>()
    this.#handed.set(meaning.code, known.set(own.code, value))
  }

  /** Rows of a store, with what was loaded or set beside their columns, where a class above theirs is asked for. */
  #areWithin(typed: Typed, value: Value): boolean {
    const type = typed.type.is === 'nullable' ? typed.type.of : typed.type
    const rows = allOf(value).filter((one) => !isNothing(one))
    if (type.is !== 'named' || rows.length === 0 || (rows.length === 1 && rows[0]?.is === 'instance'))
      return false
    return rows
      .map(changedIn)
      .every((row) => row.is === 'instance' && this.#isWithin({ ...typed, type }, row.typed))
  }

  /** Whether it is a type of the program, or one of a package that holds such. */
  #isOwn(typed: Typed, depth = 0): boolean {
    const meaning = this.tracer.meanings.of(typed)
    if (meaning.is === 'foreign') return depth < 3 && meaning.of.some((one) => this.#isOwn(one, depth + 1))
    return meaning.is === 'defined'
  }

  /** Whether the other is of that class, or in PHP of one that builds on it. */
  #isWithin(one: Typed, other: Typed, depth = 0): boolean {
    const [own, its] = [this.tracer.meanings.of(one), this.tracer.meanings.of(other)]
    if (own.is !== 'defined' || its.is !== 'defined' || own.bound.size > 0) return false
    if (own.code === its.code) return true
    const isFar = its.module.language !== 'php' || depth > 5
    return !isFar && this.tracer.meanings.bases(its).some((base) => this.#isWithin(one, base, depth + 1))
  }

  /** `Page<User>` says more than `Page`. */
  #saysMore(typed: Typed, than: Typed | undefined): boolean {
    if (!than) return true
    const [one, other] = [this.tracer.meanings.of(typed), this.tracer.meanings.of(than)]
    const isSame = one.is === 'defined' && other.is === 'defined' && one.code === other.code
    return isSame && one.bound.size > other.bound.size
  }

  /** `IEnumerable<IEndpoint>`: where all implementations are injected and they add routes, one instance of each. */
  #parts(typed: Typed): Value[] {
    const meaning = this.tracer.meanings.of(typed)
    if (meaning.is !== 'defined' || meaning.code.sort !== 'interface') return []
    const { code, module } = meaning
    if (module.language === 'go') return this.#implementing(code)
    if (!/^(?:java|csharp)$/.test(module.language) || !code.methods.some(addsRoutes)) return []
    return this.tracer.program.building(module.language, code.name).flatMap((other) =>
      [...other.types.values()].flatMap((type): Value[] => {
        const { code: own } = type
        const isOne =
          own.sort === 'class' &&
          !own.abstract &&
          own.bases.some((base) => base.is === 'named' && base.name.split('.').at(-1) === code.name)
        return isOne ? [{ is: 'instance', typed: { type: named(own.name), module: other } }] : []
      }),
    )
  }

  /** `for _, api := range container.All[RouteApi]()`: the types that have all methods of an interface that adds routes. */
  #implementing(code: TypeCode): Value[] {
    const { name, methods } = code
    const [first] = methods
    const said = first && JSON.stringify([name, first.returns, first.parameters.map(({ type }) => type)])
    if (!said || methods.length > 5 || !tellsRoutes.test(said)) return []
    return this.tracer.names.methods.keeping(code).map((typed) => ({ is: 'instance', typed }))
  }

  /** `ReturnType<typeof createStore>` */
  #givenBack(typed: Typed | undefined): Value | undefined {
    const meaning = typed && this.tracer.meanings.of(typed)
    if (!typed || meaning?.is !== 'form' || meaning.type.is !== 'of-value') return undefined
    const maker = oneOf(this.tracer.evaluate(meaning.type.value, typed.module.scope))
    return /^(?:function|outside)$/.test(maker.is) ? this.tracer.call(maker, [], typed.module) : undefined
  }

  #tuple({ names = [] }: Extract<Type, { is: 'tuple' }>, items: Value[]): Value {
    const made = list(items)
    for (const [at, name] of names.entries()) if (name) this.tracer.put(made, name, items[at])
    return made
  }

  /** Something of a type of which nothing else is known. */
  of(typed: Typed, depth = 0): Value {
    if (depth > 20) return unknown
    const meaning = this.tracer.meanings.of(typed)
    if (meaning.is === 'defined') {
      const { code, module, bound } = meaning
      const given = this.tracer.given(code.marks, module, undefined, {
        is: 'type',
        code,
        module,
        statics: new Map(),
      })
      if (given) return given
      const router = routerLike(code, module)
      if (router) return router
      const handed = code.sort === 'interface' ? this.#handed.get(code) : undefined
      if (handed && handed.size <= mostKinds) return eitherOf([...handed.values()])
      const served = this.#served(code, module)
      if (served) return served
      return { is: 'instance', typed: { type: this.tracer.program.selfOf(code), module, bound } }
    }
    if (meaning.is === 'foreign') {
      const inner = heldBy(meaning, typed.module.language)
      if (inner?.as === 'itself') return asOne(this.of(inner.of, depth + 1))
      // `Pick<PrismaService, 'user'>` has the methods of that service.
      const cut = /^(?:Pick|Omit|Partial)$/.test(meaning.name) ? meaning.of[0] : undefined
      const whole = cut && this.tracer.meanings.of(cut)
      if (cut && whole?.is === 'defined' && whole.code.methods.length > 0) return this.of(cut, depth + 1)
      const parts = inner?.as === 'list' ? this.#parts(inner.of) : []
      if (parts.length > 0) return list(parts)
      if (inner?.as === 'list') return list([this.of(inner.of, depth + 1)], true)
      if (inner?.as === 'map') return { ...object([]), each: this.of(inner.of, depth + 1) }
      const { language } = typed.module
      if (basicSchema(meaning.name, language) ?? wrappedBy(meaning)) return { is: 'instance', typed }
      const made = meaning.name === 'ReturnType' ? this.#givenBack(meaning.of[0]) : undefined
      if (made) return made
      const described = language === 'javascript' && this.tracer.described(meaning.name, meaning.of)
      if (described) return { is: 'shaped', schema: described, isTyped: true }
      return outside(meaning.name, meaning.of.length > 0 ? { types: meaning.of } : {})
    }
    const { type } = meaning
    const part = (of: Type): Typed => ({ ...meaning.typed, type: of })
    if (type.is === 'list') {
      const parts = typed.module.language === 'go' ? this.#parts(part(type.of)) : []
      return parts.length > 0 ? list(parts) : list([this.of(part(type.of), depth + 1)], true)
    }
    if (type.is === 'map') return { ...object([]), each: this.of(part(type.of), depth + 1) }
    if (type.is === 'nullable') {
      const inner = this.of(part(type.of), depth + 1)
      // A text or a number that may be missing is answered as that.
      const plain = inner.is === 'instance' ? this.tracer.meanings.of(inner.typed) : undefined
      const isPlain = plain?.is === 'foreign' && basicSchema(plain.name, typed.module.language) !== undefined
      return isPlain ? { is: 'instance', typed: meaning.typed } : inner
    }
    if (type.is === 'tuple')
      return this.#tuple(
        type,
        type.of.map((one) => this.of(part(one), depth + 1)),
      )
    if (type.is === 'of-value') return this.tracer.evaluate(type.value, typed.module.scope)
    return isVague(type) ? unknown : { is: 'instance', typed: meaning.typed }
  }
}

const saysJson = (type: Type): boolean =>
  type.is === 'named' &&
  (/(?:^|::)Value$/.test(type.name) || (type.of[0] !== undefined && saysJson(type.of[0])))

/** What was there before members were set on it. */
const changedIn = (value: Value): Value =>
  value.is === 'object' && !value.type && value.like?.length === 1 ? changedIn(oneOf(value.like[0])) : value

const isAnyValue = (value: Value | undefined): boolean =>
  value?.is === 'unknown' || (value?.is === 'outside' && /^(?:any|unknown)$/.test(value.path))

/** `T load(Class<T> type)` gives something of which its caller knows more. */
const isOpenType = (value: Value, { module }: Typed): boolean =>
  value.is === 'outside' &&
  /^java(?:script)?$/.test(module.language) &&
  !value.data &&
  parameter.test(value.path)

/** `Map<String, String> headers` has all that came, and says nothing of which the code looks for. */
const allInJava = /Map$/
const rawInJava =
  /^(?:String|byte\[\]|JsonNode|ObjectNode|ArrayNode|J(?:SON|son)(?:Object|Array|Element)|Map)$/
