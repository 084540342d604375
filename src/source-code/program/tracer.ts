import { errorText } from '../../base/error-text'
import { isRecord, type JsonObject } from '../../base/record'
import {
  type Expression,
  type FunctionCode,
  type Mark,
  named,
  type Pattern,
  type Statement,
  type Type,
} from '../code'
import { Assignments } from './assignments'
import { Branches } from './branches'
import { Calls } from './calls'
import { Conditions } from './conditions'
import { Contract } from './contract'
import { Expressions } from './expressions'
import type { Following, Frame } from './following'
import { Instances } from './instances'
import { folderOf } from './links/paths'
import { Meanings } from './meanings'
import { Members } from './members'
import { Names } from './names'
import type { Call, Derived, Given, Knowledge, Tracing } from './natives'
import type { Program } from './program'
import { Settled } from './settled'
import { Statements } from './statements'
import {
  allOf,
  constant,
  eitherOf,
  type Located,
  list,
  type Module,
  membersOf,
  object,
  oneOf,
  outside,
  type Scope,
  shaped,
  type Typed,
  text,
  unknown,
  type Value,
} from './values'

type Matters = (module: Module) => boolean

/** Enough to put a text together, or to read a table of some hundred routes. */
const mostAside = 10_000
const mostOfFile = 20_000
/** In Java and scripts, small helpers call each other, and errors are made in several steps: this much is left to any of them. */
const enoughForOne = 3000
/** Steps for a function that nothing in the program calls; each use of a framework earns it more. */
const mostAlone = 2000
const earned = 500
/** Using these says nothing of how the program is put together, and earns no more steps. */
const ofRequests =
  /\.(?:config|settings|unsaid)(?:\.\*)?$|^(?:fmt|io|json)\.|^http\.(?:Method|Request|Header|ResponseWriter|NewRequest|SetCookie|Error|NotFound|Redirect|Serve(?:File|Content))|^(?:gin|echo)\.Context\.|^fiber\.Ctx\.|^[Rr]esponse\.|^WebApplicationException$|^Err$|^any\.(?:map_err|ok_or)|^hasattr$|^django\.(?:db|objects)\b|\.responses\.|HTTPException$/
/** When a file's functions have taken this many steps, the others get few: they mostly add the same routes. */
const mostOfRest = 1_000_000

/**
 * Follows what a program does with its values, without running it: all ways through a function at once, each loop for
 * the things that are known. What it can't know stays unknown.
 */
export class Tracer implements Following {
  readonly names: Names
  readonly meanings: Meanings
  /** The operation that is being followed. */
  contract = new Contract()
  /** The exceptions that the code throws. */
  thrown: Value[] = []
  readonly found = new Map<unknown, unknown>()
  started: Module | undefined
  readonly commands: (() => Value[])[] = []
  readonly added = new Map<string, Value>()
  /** Where following the code has failed, as `file:line`, and how. */
  readonly failures = new Map<string, { file: string; line: number; message: string }>()
  #steps = 0
  #spent = 0
  #touches = 0
  #parts = 0
  #matters: Matters | undefined
  #most = 3_000_000
  /** Steps kept back from code that adds no routes, while such code is followed. */
  #spare = 0
  readonly #prepared = new Set<Module>()
  readonly #types: ReadonlyMap<string, (tracer: Tracing, of: readonly Typed[]) => JsonObject | undefined>
  readonly #derived: ReadonlyMap<string, Derived>
  readonly #given: ReadonlyMap<string, Given>
  readonly #members: Members
  readonly #instances = new Instances(this)
  readonly #branches = new Branches()
  readonly #conditions = new Conditions(this, this.#branches)
  readonly #assignments: Assignments
  readonly #statements: Statements
  readonly #settled: Settled
  readonly #expressions: Expressions
  readonly #calls: Calls

  constructor(
    readonly program: Program,
    packages: readonly Knowledge[],
    frameworks: readonly Knowledge[],
  ) {
    const knowledge = [...packages, ...frameworks.map((one) => this.#counted(one))]
    const natives = new Map(
      knowledge.flatMap(({ calls = {}, requests = {} }) => [
        ...Object.entries(calls),
        ...Object.entries(requests),
      ]),
    )
    const properties = new Map(knowledge.flatMap(({ members = {} }) => Object.entries(members)))
    const familiar = new Set([...natives.keys(), ...properties.keys()].flatMap(withOwners))
    this.names = new Names(
      program,
      (module) => this.run(module),
      (expression, module) => this.#meant(expression, module),
      (path) => familiar.has(path),
    )
    this.meanings = new Meanings(this.names)
    this.#types = new Map(knowledge.flatMap(({ types = {} }) => Object.entries(types)))
    this.#derived = new Map(knowledge.flatMap(({ derived = {} }) => Object.entries(derived)))
    this.#given = new Map(knowledge.flatMap(({ given = {} }) => Object.entries(given)))
    this.#members = new Members(this, natives, properties)
    this.#assignments = new Assignments(this, this.#members, this.#branches)
    this.#statements = new Statements(this, this.#members, this.#assignments, this.#branches)
    this.#settled = new Settled(this, this.#members)
    this.#expressions = new Expressions(this, this.#members, this.#settled, this.#branches)
    this.#calls = new Calls(this, this.#members, natives)
  }

  /** In C#, any name may be sought in a dozen namespaces: that takes nothing from who asks. */
  #meant(expression: Expression, module: Module): Value {
    const evaluate = () => this.evaluate(expression, module.scope)
    return module.language === 'csharp' ? this.limited(mostAside, evaluate, this.#matters) : evaluate()
  }

  derived(base: string): Derived | undefined {
    return this.#derived.get(base)
  }

  described(type: string, of: readonly Typed[] = []): JsonObject | undefined {
    return this.#types.get(type)?.(this, of)
  }

  given(marks: readonly Mark[], module: Module, declared?: Type, type?: Located<'type'>): Value | undefined {
    for (const mark of marks) {
      const value = this.#given.get(mark.name)?.(mark, this, module, declared, type)
      if (value) return value
    }
    return undefined
  }

  /**
   * Follows code with an allowance of its own: what takes too long is left where it stands. While a program starts, only
   * some files matter; calls into others get little of it.
   */
  limited<Result>(steps: number, follow: () => Result, matters?: Matters): Result {
    const before = [this.#steps, this.#most, this.#spare, this.#matters] as const
    this.#steps = 0
    this.#most = steps
    this.#spare = 0
    this.#matters = matters
    try {
      return follow()
    } finally {
      ;[this.#steps, this.#most, this.#spare, this.#matters] = before
    }
  }

  get isStarting(): boolean {
    return this.#matters !== undefined
  }

  aside<Result>(module: Module, part: number, follow: () => Result): Result {
    const matters = this.#matters?.(module)
    // Code that adds routes may use the steps that were kept back from a caller that adds none.
    const spare = matters ? this.#spare : 0
    // Some steps are kept, so that the caller can go on afterwards.
    const left = this.#most - this.#steps + spare
    const least = /^java/.test(module.language) ? Math.min(left / 2, enoughForOne) : 0
    const share =
      matters === undefined
        ? Math.max(left * part, least)
        : matters
          ? left * 0.8
          : Math.min(mostAside, left / 2)
    const kept = left - spare - share
    this.#most -= kept
    this.#spare = matters === false ? this.#spare + kept : 0
    try {
      return follow()
    } finally {
      this.#most += kept
      this.#spare = matters === false ? this.#spare - kept : spare
    }
  }

  /** Runs a file as its language does when it is loaded: once, and with an allowance of its own. */
  run(module: Module): void {
    if (module.state !== 'fresh') return
    module.state = 'running'
    const steps = Math.max(mostOfFile, this.#most - this.#steps)
    this.limited(steps, () => this.#statements.certainly(() => this.#load(module)), this.#matters)
    module.state = 'done'
  }

  #load(module: Module): void {
    const { scope, code } = module
    if (module.language === 'javascript') {
      const exports = object([])
      scope.names.set('exports', exports)
      scope.names.set('module', object([['exports', exports]]))
      // The project's folder is the top of all folders here.
      const [folder, file] = [text(`/${folderOf(module.path)}`), text(`/${module.path}`)]
      scope.names.set('__dirname', folder)
      const about = { dirname: folder, filename: file, url: file, glob: outside('import.meta.glob') }
      scope.names.set('import.meta', object(Object.entries(about)))
    }
    if (module.language === 'python') {
      const dotted = module.path.replace(/(?:\/__init__)?\.py$/, '').replaceAll('/', '.')
      const folder = folderOf(module.path)
      const isPackage = module.path.endsWith('__init__.py')
      scope.names.set('__file__', text(`/${module.path}`))
      scope.names.set('__name__', text(dotted))
      scope.names.set('__package__', text(folder.replaceAll('/', '.')))
      if (isPackage) scope.names.set('__path__', list([text(`/${folder}`)]))
    }
    if (module.language === 'php') {
      scope.names.set('__DIR__', text(`/${folderOf(module.path)}`))
      scope.names.set('__FILE__', text(`/${module.path}`))
      scope.names.set('DIRECTORY_SEPARATOR', text('/'))
    }
    if (/^(?:go|rust|java)$/.test(module.language)) {
      for (const one of code.body) {
        if (one.is !== 'let' || typeof one.to !== 'string') continue
        if (one.fixed) scope.keep(one.to)
        module.later.set(one.to, () => {
          const steps = Math.max(mostOfFile, this.#most - this.#steps)
          try {
            return this.limited(steps, () => this.#statements.declared(one, scope), this.#matters)
          } catch (error) {
            this.fail(module, error)
            return unknown
          }
        })
      }
      // Lists of a package are filled by all of its files.
      for (const other of this.names.packages.siblings(module)) {
        const first = this.#first(other)
        if (first && this.#addsToList(other, first.code)) this.#prepare(other, first)
      }
    } else {
      const frame: Frame = { returned: [], given: [], fields: new Map() }
      this.execute(code.body, scope, frame)
      module.result = eitherOf(frame.returned)
      // With too few steps for the whole file, the names that it declares further below are evaluated on demand.
      const rest = module.language === 'javascript' && this.isSpent ? code.body : []
      for (const one of rest) {
        const name = one.is === 'let' && typeof one.to === 'string' ? one.to : undefined
        if (one.is !== 'let' || !name || scope.names.has(name)) continue
        module.later.set(name, () =>
          this.limited(mostOfFile, () => this.#statements.declared(one, scope), this.#matters),
        )
      }
    }
  }

  /** In Go, files may put something in its place before the program begins. */
  prepare(module: Module): void {
    const first = this.#first(module)
    if (!first) return
    const adds = this.#addsToList(module, first.code) || this.#addsRoutes(module, first.code)
    if (adds || this.#registers(module, first.code)) this.#prepare(module, first)
  }

  #first(module: Module): Located<'function'> | undefined {
    const first = module.language === 'go' ? module.scope.names.get('init') : undefined
    return first?.is === 'function' && !this.#prepared.has(module) ? first : undefined
  }

  /** `func init() { routers = append(routers, addUsers) }` */
  #addsToList({ path }: Module, { line, lastLine }: FunctionCode): boolean {
    return /\bappend\(/.test(this.program.excerpt(path, line, lastLine))
  }

  /** `func init() { modules.Register(mail.Module) }` */
  #registers({ path }: Module, { line, lastLine }: FunctionCode): boolean {
    return /\.\w*Regist\w*\(/.test(this.program.excerpt(path, line, lastLine))
  }

  #prepare(module: Module, first: Value): void {
    this.#prepared.add(module)
    this.run(module)
    this.call(first, [], module)
  }

  /** Runs the functions that start a program of this file. */
  start(module: Module): void {
    this.started = module
    this.run(module)
    const main = module.scope.names.get('main') ?? module.scope.names.get('Main')
    // `main().catch(report)`: scripts call it by themselves.
    const hasRun =
      module.language === 'javascript' && main?.is === 'function' && this.#calls.whole.has(main.code)
    if (main?.is === 'function' && !hasRun) this.call(main, [], module)
    // Packages of Go may have commands among their variables.
    for (const name of [...module.later.keys()]) this.names.find(module, name, 'value')
    for (const type of module.types.values()) {
      for (const code of type.code.methods) {
        if (/^(?:main|Main|Configure|ConfigureServices)$/.test(code.name)) {
          this.call({ is: 'function', code, scope: module.scope, self: type }, [], module)
        }
      }
    }
  }

  /** Runs what the commands of a program do, together with so many steps. */
  startCommands(most: number): void {
    let left = most
    for (const one of this.commands.flatMap((runs) => runs())) {
      if (one.is !== 'function') continue
      const { module } = one.scope
      if (left <= 0 || this.#calls.followed.has(one.code) || !this.#matters?.(module)) continue
      const follow = () => {
        this.call(one, [], module)
        left -= this.steps
      }
      this.limited(left, follow, this.#matters)
    }
  }

  /** Follows functions that nothing in the program calls; a framework may. Returns the steps taken. */
  startRest(module: Module, steps = mostAlone): number {
    this.started = module
    const isNew = (code: FunctionCode) =>
      !this.#calls.followed.has(code) && !(module.language === 'python' && isAsked(code))
    let taken = 0
    const call = (to: Value) => {
      const value = this.call(to, [], module)
      taken += this.steps
      return value
    }
    const follow = (to: Value, most = steps) =>
      this.limited(taken > mostOfRest ? earned : most, () => call(to), this.#matters)
    for (const one of [...module.scope.names.values()]) {
      if (one.is === 'function' && one.scope === module.scope && isNew(one.code)) follow(one)
    }
    // `return function (App $app) { … }`: the file that loads this one calls it.
    const given = oneOf(module.result)
    if (given.is === 'function' && isNew(given.code)) follow(given)
    // `export default { fetch(request) { … } }`: what runs a worker hands it each request.
    const worker = module.language === 'javascript' && this.names.exported(module, 'default', 'value')
    const answer = worker ? oneOf(membersOf(worker).get('fetch')) : given
    if (answer.is === 'function' && isNew(answer.code)) follow(answer)
    for (const [name, code] of module.methods) {
      if (!isNew(code) || !this.#addsRoutes(module, code)) continue
      const self = this.instance({ type: named(name.split('.')[0]!), module })
      follow({ is: 'function', code, scope: module.scope, self })
    }
    for (const type of module.types.values()) {
      if (type.code.sort !== 'class' || type.code.methods.some(answersRequests)) continue
      // Frameworks find such functions by the types of their parameters, and call them with a router.
      for (const code of type.code.methods) {
        if (!code.fixed || !isNew(code)) continue
        const own = makesServer.test(this.program.excerpt(module.path, code.line, code.lastLine))
        if (own || takesRoutes(code))
          follow({ is: 'function', code, scope: module.scope, self: type }, own ? steps * 5 : steps)
      }
      // `down` takes a migration back: what `up` has made counts.
      const isBack = ({ name }: FunctionCode) =>
        name === 'down' && type.code.methods.some((one) => one.name === 'up')
      const methods = type.code.methods.filter((code) => isNew(code) && !code.fixed && !isBack(code))
      if (methods.length === 0) continue
      // A class that makes the whole server needs more steps.
      const { line, lastLine } = type.code
      const isServer = makesServer.test(this.program.excerpt(module.path, line, lastLine))
      const self = follow(type, isServer ? steps * 5 : steps)
      for (const code of methods) {
        if (isNew(code)) follow({ is: 'function', code, scope: module.scope, self })
      }
    }
    return taken
  }

  /** Of the many methods of a program, those that add routes say where, or make the router that all are added to. */
  #addsRoutes({ path }: Module, { line, lastLine }: FunctionCode): boolean {
    return /["`](?:[A-Z]+ )?\/[\w{-]|\bNew(?:Router|Mux|ServeMux)\(\)/.test(
      this.program.excerpt(path, line, lastLine),
    )
  }

  /** Handlers are followed for each route later, not while the program starts. */
  leave(codes: Iterable<FunctionCode>): void {
    for (const code of codes) this.#calls.followed.add(code)
  }

  fail({ path: file }: Module, error: unknown): void {
    const line = this.#calls.running?.line ?? 1
    this.failures.set(`${file}:${line}`, { file, line, message: errorText(error) })
  }

  /** Functions that were never followed to their end, for want of steps. */
  get left(): readonly (readonly [FunctionCode, Module])[] {
    return this.#calls.left
  }

  goesOn(): boolean {
    this.#spent++
    return ++this.#steps <= this.#most
  }

  get steps(): number {
    return this.#steps
  }

  /** All steps so far, with those of files that were loaded on the way. */
  get spent(): number {
    return this.#spent
  }

  get touches(): number {
    return this.#touches
  }

  get parts(): number {
    return this.#parts
  }

  /** Each use of a framework earns more steps; reading its settings does not. */
  #counted({ calls = {}, members = {}, requests = {}, ...rest }: Knowledge): Knowledge {
    const counted = <Args extends unknown[], Result>(
      table: Record<string, (...args: Args) => Result>,
      gain: number,
      isPart = true,
    ) =>
      Object.fromEntries(
        Object.entries(table).map(([name, know]) => [
          name,
          (...args: Args) => {
            this.#touches++
            if (isPart && !ofRequests.test(name)) {
              this.#parts++
              if (this.isStarting) this.#most += gain
            }
            return know(...args)
          },
        ]),
      )
    return {
      ...rest,
      calls: counted(calls, earned),
      requests: counted(requests, 0, false),
      members: counted(members, 0),
    }
  }

  get isSpent(): boolean {
    return this.#steps > this.#most
  }

  evaluate(one: Expression, scope: Scope): Value {
    return this.#expressions.evaluate(one, scope)
  }

  execute(body: readonly Statement[], scope: Scope, frame: Frame): boolean {
    return this.#statements.execute(body, scope, frame)
  }

  get returned(): Value[] {
    return this.#statements.returned
  }

  enter(body: readonly Statement[], scope: Scope, frame: Frame): boolean {
    return this.#statements.enter(body, scope, frame)
  }

  holds(test: Expression, scope: Scope): boolean | undefined {
    return this.#conditions.holds(test, scope)
  }

  get doubts(): number {
    return this.#branches.doubts
  }

  get branches(): number {
    return this.doubts + this.#branches.alternatives
  }

  get isCatching(): boolean {
    return this.#branches.catching > 0
  }

  get isCertain(): boolean {
    return this.doubts === 0
  }

  isEmpty(one: Expression, scope: Scope): boolean {
    return this.#settled.isEmpty(one, scope)
  }

  isSettled(one: Expression, scope: Scope): boolean {
    return this.#settled.isSettled(one, scope)
  }

  assign(to: Expression, value: Value, scope: Scope): void {
    this.#assignments.assign(to, value, scope)
  }

  typed(value: Value | undefined, typed: Typed): Value {
    return this.#instances.typed(value, typed)
  }

  instance(typed: Typed): Value {
    return this.#instances.of(typed)
  }

  member(value: Value, name: string, module: Module): Value {
    return this.#members.of(value, name, module)
  }

  native(path: string, call: Call): Value | undefined {
    return this.#calls.native(path, call)
  }

  invoke(to: Value, call: Call): Value {
    if (call.module.language !== 'php') return this.#calls.invoke(to, call)
    const meant = eitherOf(allOf(to).map((one) => this.#named(one, call.module)))
    const args = call.named.size > 0 && oneOf(meant).is === 'outside' ? inPlace(call) : call.args
    return this.#calls.invoke(meant, args === call.args ? call : { ...call, args })
  }

  bind(to: Pattern, value: Value, scope: Scope, set: (name: string, value: Value) => void): void {
    this.#assignments.bind(to, value, scope, set)
  }

  callOf(args: Value[], module: Module, line = 1): Call {
    return {
      tracer: this,
      module,
      line,
      self: undefined,
      args,
      named: new Map(),
      types: [],
      // Calls are copied all the time, which takes half as long where all have the same members.
      whole: undefined,
      data: undefined,
      scope: undefined,
    }
  }

  call(to: Value, args: Value[], module: Module): Value {
    return this.invoke(to, this.callOf(args, module))
  }

  /** `array_map('trim', $names)`, `$orders->map([$this, 'show'])`: in PHP, functions are handed on by their names. */
  #named(to: Value, module: Module): Value {
    if (to.is === 'text' && /^\w+$/.test(to.text)) return outside(to.text)
    const [thing, name] = to.is === 'list' && to.items.length === 2 ? to.items : []
    return thing && name?.is === 'text' ? this.member(thing, name.text, module) : to
  }

  put(owner: Value, name: string, value: Value | undefined): void {
    this.#members.put(owner, name, value)
  }

  /** The items that a loop over this value goes through. */
  itemsOf(value: Value): Value[] {
    const one = oneOf(value)
    if (one.is === 'list') return one.items
    if (one.is === 'input') return [{ is: 'input', input: one.input.any }]
    if (one.is === 'shaped' && isRecord(one.schema.items)) return [shaped(one.schema.items)]
    if (one.is === 'outside' && one.each?.is === 'list') return one.each.items
    // `for kind in Kind`
    if (one.is === 'type' && one.code.sort === 'enum' && one.module.language === 'python')
      return one.code.fields.map(({ name }) => this.member(one, name, one.module))
    return [one.is === 'object' || one.is === 'outside' ? (one.each ?? unknown) : unknown]
  }
}

const makesServer = /\bWebApplication\.Create|\bnew (?:Koa|Hono|Elysia)\b|\bexpress\(\)|\b[Ff]astify\(/

/** `@GetMapping`, `@GET`, `[HttpGet]`: a controller, whose methods are followed for each request. */
const answersRequests = ({ marks }: FunctionCode): boolean =>
  marks.some(({ name }) =>
    /^(?:(?:Http)?(?:Get|Post|Put|Patch|Delete)|(?:Get|Post|Put|Patch|Delete|Request)Mapping)$/i.test(name),
  )

/** `def post(self, request)` of Python answers requests, and puts no program together. */
const isAsked = ({ parameters }: FunctionCode): boolean =>
  parameters.slice(0, 2).some(({ name }) => name === 'request')

/** `static void Map(RouteGroupBuilder group)` */
const takesRoutes = ({ parameters }: FunctionCode): boolean =>
  parameters.some(({ type }) => type?.is === 'named' && /Rout(?:e|er|es)\w*Builder$/.test(type.name))

/** `express.Router.get` is known, and so are `express.Router` and `express`. */
const withOwners = (path: string): string[] => {
  const parts = path.split('.')
  return parts.map((_, index) => parts.slice(0, index + 1).join('.'))
}

/** Where packages of PHP take arguments that programs may pass by name: `$request->query->get(key: 'page')` */
const places: Record<string, number> = { key: 0, data: 0, content: 0, default: 1, status: 1, headers: 2 }

/** The arguments in the order in which a package's function takes them. */
function inPlace({ args, named }: Call): Value[] {
  const found = [...args]
  for (const [name, value] of named) {
    const at = places[name] ?? (args.length === 0 ? found.length : undefined)
    if (at === undefined || at < args.length) continue
    while (found.length < at) found.push(constant(null))
    found[at] = value
  }
  return found
}
