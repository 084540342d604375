import type { Expression, Field, FunctionCode, Type } from '../../code'
import type { Guard, SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import type { Located, Module, Outside, Scope, Value } from '../../program/values'
import { type End, Thrown } from './ends'
import { type Given, isMissed, missing, type Names, perhaps, something, type Thing, unknown } from './things'

export interface Asked {
  method: string
  path: string
  /** The path as the program has written it for the router: `/cars/:id`. */
  route?: string
}

/** An anonymous request as a framework hands it to middleware and handlers. */
export interface Handed {
  request: Thing
  /** The arguments for one of them; `next` hands the request on. */
  args(to: Located<'function'>, next: Thing): Given
  /** What they are methods of, if that is made for each request. */
  self?: Thing
  /** How the request ends when a function returns, if that says it. */
  answer?(given: Thing): End | undefined
}

/** A request by somebody who has signed in, which may lack some of what its handler reads. */
export interface Incomplete {
  /** @param of the fields of the type that a body was read into */
  lacks(place: 'header' | 'cookie' | 'query' | 'body', name: string, of?: readonly Field[]): boolean
}

export type HandsOver = (way: Way, asked: Asked) => Handed

export interface Looked {
  place: 'header' | 'cookie' | 'query' | 'body' | 'session' | 'user'
  name: string
  /** It was put into a variable that this path hasn't asked for. */
  isUnused?: boolean
  /** Whoever shows it is refused: `if (apiKey) throw new Problem('No keys here')`. */
  isUnwanted?: boolean
  /** Only a setting says its name. */
  isNameless?: boolean
}

/** A call of something that the program does not define. */
export interface ForeignCall {
  /** The function or type, where the program's start says what it is. */
  to: Outside | undefined
  /** Its path, as `jwt.verify`, or only the name of a method. */
  path: string
  args: Given
  /** What a method is called on. */
  self?: Thing
}

/**
 * What differs between languages: what their packages do with an anonymous request, and how their programs name its
 * parts. All else is followed alike: see `walk.ts`.
 */
export interface Language {
  /** What a method calls the class that its own builds on: `super`, `parent`. */
  readonly above?: string
  /** False where variables belong to the whole function, not to a block. */
  readonly hasBlocks?: false
  /** Empty lists and maps are false. */
  readonly isEmptyFalse?: true
  /** What is left out is empty: a missing text equals `""`, and a missing number 0. */
  readonly hasZeros?: true
  /** The results of a call that gives several, where only one thing is known of all: `user, err := find(token)`. */
  results?(way: Way, given: Thing, names: readonly string[]): readonly Thing[] | undefined
  /** A value of a declared type: of a literal, or of a variable without a value. */
  ofType?(way: Way, made: Thing, type: Type, scope: Scope): Thing
  /** A member that an object has besides what was put into it. */
  ofObject?(way: Way, of: Extract<Thing, { is: 'object' }>, name: string): Thing | undefined
  /** The method behind one of an interface, where a single type implements that. */
  implemented?(way: Way, of: Thing | undefined, name: string): Thing | undefined
  /** A field of a value that was made by listing its parts: `HTTPError{401, "Who?"}`. */
  ofList?(items: readonly Thing[], name: string): Thing | undefined
  /** Whether a function has nothing to do with the request, and so need not be followed. */
  isAside?(way: Way, to: Extract<Thing, { is: 'function' }>, args: Given, self: Thing | undefined): boolean
  /** Fields hold what they were given when the program started. */
  readonly areFieldsFixed?: true
  /** What a function of a package gives, where more is known of it than its name says. */
  call(way: Way, call: ForeignCall): Thing | undefined
  /** The same for `new Problem(401)`. */
  make?(way: Way, call: ForeignCall): Thing | undefined
  /** What a package keeps for each request: `flask.session`, `Auth`. */
  kept?(way: Way, path: string): Thing | undefined
  /** What a variable or a member is by its name: `$this->auth`. It `isFound` if the program says more of it. */
  named?(way: Way, name: string, isFound?: boolean): Thing | undefined
  /** Names of secrets that an installation may leave out: then nobody has to sign in. */
  readonly secrets?: RegExp
  /** What a setting is taken to be that only an installation knows: `settings.REQUIRE_LOGIN`. */
  setting?(way: Way, one: Expression, names: Names): Thing | undefined
  /** What a function of a package does that is put around one of the program: `login_required(list)`. */
  around?(path: string): Guard | undefined
  /** Hands the request to middleware of a package, where more is known of that than its name says. */
  meet?(way: Way, one: Value, next: Thing): Thing | undefined
  /** What a method of a package's class does that a class of the program builds on: `parent::handle($request, $next)`. */
  inherited?(way: Way, type: Located<'type'>, name: string, args: Given, self?: Thing): Thing | undefined
  /** Whether it is an error to ask this for a member: `principal.getName()`, where there is none. */
  fails?(one: Thing): boolean
  /** Whether two things are surely not the same: `order.owner == request.user`, where that is nobody. */
  differ?(one: Thing, other: Thing): boolean
  /** What a method of the program gives whose name says enough: `Result.error(…)` */
  gives?(way: Way, code: FunctionCode, args: Given): Thing | undefined
  /** What a method gives where there is nothing to call it on: `find(token).orElseThrow()`. */
  lacking?(way: Way, name: string, args: Given, self: Thing): Thing | undefined
  /** Whether something that the framework hands over is of this class. */
  isOf?(one: Thing, name: string): boolean | undefined
  /** How users sign in where the code reads only their session. */
  session?(tracer: Tracing): SignIn | undefined
  /**
   * How they do where it reads only what other code has found: `request.user`. None, if it may be any of several.
   * @param lookers the functions that read it
   */
  user?(tracer: Tracing, lookers: readonly Located<'function'>[]): readonly SignIn[] | undefined
}

/** `process.env.AUTH_TOKEN` */
const isSecret = /^process\.env\.(?!.*(?:DISABLE|SKIP|NO_))\w*(?:TOKEN|SECRET|KEY|PASSWORD)$/

/** `env.DEMO_MODE` refuses changes to whoever sends them. */
const isDemo = /(?:env|\(\))\.\w*(?:DEMO|MAINTENANCE|READ_?ONLY)\w*$/

const isBasic = (type: Type): boolean =>
  type.is === 'named' && /^(?:string|bool|u?int\d*|float\d+|byte|rune|any|error)$/.test(type.name)

const isFlag = (type: Type): boolean => type.is === 'named' && /^[bB]ool(?:ean)?$/.test(type.name)

/** `@LocalProxy def current_forum(): …` stands for what that returns, which may be nothing. */
const standsIn = (one: Thing | Value): boolean =>
  one.is === 'function' && one.code.marks.some(({ name }) => /(?:^|\.)LocalProxy$/.test(name))

/** One execution path of a request: tests of unknown values are decided beforehand. */
export abstract class Way {
  /** The decision for each test of an unknown value, in order. */
  readonly taken: boolean[] = []
  /** Where in the code each of those tests stands, as far as that is told. */
  readonly places: (object | undefined)[] = []
  /** How many of those came before the last test that a missing credential decided. */
  missedAfter: number | undefined
  /** Code that can't be read was handed the whole request. */
  isShown = false
  /** Code that can't be read was given a credential, which is missing. */
  isKeyShown = false
  /** Middleware that can't be read has let it pass: it may as well refuse it. */
  isUnsure = false
  /** Whoever shows no credentials is taken for a guest, who may do less than others. */
  isGuest = false
  /** It is a login route, which may refuse a wrong password. */
  isSigningIn = false
  /** The code has read a password from the body. */
  isPasswordSent = false
  /** The code looked at the address or the method, or at what the program says of the route. */
  get isOfRoute(): boolean {
    return this.#isOfRoute
  }
  #isOfRoute = false
  /** It did so since the last test. */
  isRouteAsked = false
  /** What the program says of the route isn't known, but decides. */
  isRouteUnread = false
  /** Which of the decisions hang on the address or the method. */
  readonly ofRoute: boolean[] = []
  /** It was the address. */
  hasSeenAddress = false
  /** The handler is reached. */
  isLast = false
  /** The address as the current middleware sees it, without the path it is mounted at. */
  below = ''
  /** How users sign in, where the code says it; undefined for a way that we can't describe. */
  readonly signIns: (SignIn | undefined)[] = []
  /** The sign-in that a guard of a package asks for. */
  foreign: SignIn | undefined
  /** Where the code looked for something that shows who sends the request. */
  readonly looked: Looked[] = []
  /** The settings that are there on this path, as their code. */
  readonly settled = new Set<string>()
  /** The names of the members that were given a value. */
  readonly filled = new Set<string>()
  /** All that were followed on it. */
  readonly entered = new Map<FunctionCode, Scope>()
  /** The functions that did, and those where a missing credential decided a test. */
  readonly lookers = new Set<Located<'function'>>()
  /** The current middleware always calls `next`, so its tests need no decisions. */
  isSettled = false
  protected misses = 0

  request: Thing | undefined
  steps = 0

  constructor(
    readonly tracer: Tracing,
    readonly language: Language,
    private readonly decisions: readonly boolean[],
    /** Undefined for an anonymous request. */
    readonly incomplete?: Incomplete,
  ) {}

  abstract call(to: Thing, args: Given, self?: Thing): Thing
  abstract member(of: Thing, name: string): Thing
  /** Whether an object that was created on this path is of this type, as far as that is known. */
  abstract isOf(of: Thing | undefined, type: Thing | undefined): boolean | undefined
  /** Creates an instance: `new Problem(401)`. */
  abstract make(to: Thing, args: Given): Thing
  /** `super(…)`, `super.list(…)` */
  abstract callAbove(name: string, args: Given, names: Names): Thing
  abstract evaluate(one: Expression, names: Names): Thing
  abstract assign(to: Expression, value: Thing, names: Names): void
  /** The value of a block within an expression. */
  abstract block(one: Extract<Expression, { is: 'block' }>, names: Names): Thing
  /** Something from the program's start, as it is in this request. */
  abstract started(value: Value, isFixed: boolean): Thing
  /** Calls middleware of a package, which is judged by its name. */
  abstract meet(one: Value, next: Thing): Thing
  /** Hands the request to middleware of which only this is known. */
  abstract obey(guard: Guard, next: Thing): Thing
  abstract get module(): Module
  /** Whether a function of such a name is being followed. */
  abstract isWithin(names: RegExp): boolean
  /** Whether the current code handles an error that it has caught. */
  abstract get isFailing(): boolean
  /** Whether the current code is within `try`. */
  abstract get isPrepared(): boolean

  /** The function that is being followed. */
  abstract get here(): Located<'function'> | undefined

  /** Whatever is no credential came with the request, unless that lacks it. */
  read(place: Parameters<Incomplete['lacks']>[0], name: string | undefined, of?: readonly Field[]): Thing {
    if (!this.incomplete || name === undefined) return unknown
    return this.incomplete.lacks(place, name, of) ? missing : perhaps
  }

  look(place: Looked['place'], name: string): Thing {
    if (this.incomplete) {
      const isSent = (place === 'query' || place === 'body') && this.incomplete.lacks(place, name)
      return isSent ? missing : something
    }
    this.looks++
    this.looked.push({ place, name })
    this.#noteLooker()
    return missing
  }

  /** A setting of this name says what the code has just looked for, and only the running program knows that. */
  takeNameFrom(setting: string): void {
    const last = this.looked.at(-1)
    if (last?.name === setting && last.place !== 'session')
      Object.assign(last, { name: '', isNameless: true })
  }

  /** The handler gives it the cookie that others look for: `http.SetCookie(w, sessionFor(account))`. */
  isLetIn = false

  /** How often the code has looked for credentials, also for those that it hands out itself. */
  looks = 0

  /** Whoever has no such cookie gets one: it tells a browser from others, and nobody signs in with it. */
  handOut(cookie: string): void {
    const at = this.looked.findIndex(({ place, name }) => place === 'cookie' && name === cookie)
    if (at < 0) return
    this.looked.splice(at, 1)
    this.isLetIn ||= this.isLast
  }

  #noteLooker(): void {
    const one = this.here
    if (one) this.lookers.add(one)
  }

  /** Other things that frameworks hand over with it, such as the response. */
  readonly requests = new Set<Thing>()

  /** What the program has made for an anonymous request, to ask what its sender may do: `request.rights = Rights(None)`. */
  readonly nobodies = new Set<Thing>()

  /** What a program answers with, where that is an object of its own. */
  readonly responses = new Set<Thing>()

  isRequest(one: Thing): boolean {
    return one === this.request || this.requests.has(one)
  }

  /** How often it had looked before the current middleware. */
  lookedBefore = 0

  /** Whether a missing credential has led here, with no decision since. */
  get isForWho(): boolean {
    return this.missedAfter === this.taken.length
  }

  seeRoute(): void {
    this.#isOfRoute = true
    this.isRouteAsked = true
  }

  /** `request.user.id` fails where there is none. */
  needs(one: Thing): void {
    const fails = this.language.fails?.(one) ?? (one === missing && this.module.language === 'javascript')
    if (!fails) return
    this.miss()
    throw new Thrown(unknown)
  }

  miss(): void {
    this.misses++
    this.missedAfter = this.taken.length
    this.#noteLooker()
  }

  /** Whether a test of it holds; undefined where only the running program knows. */
  truthOf(one: Thing): boolean | undefined {
    if (standsIn(one.is === 'started' ? one.value : one)) return undefined
    switch (one.is) {
      case 'plain':
        return Boolean(one.value)
      case 'unknown':
        return one.isThere
      case 'started':
        // `principal.Admin` may be false.
        if (one.value.is === 'instance' && (this.language.hasZeros ? isBasic : isFlag)(one.value.typed.type))
          return undefined
        // A setting, or what a package has made, may be anything; only secrets are taken to be set.
        if (one.value.is !== 'outside' || one.value.data !== undefined) return true
        return isSecret.test(one.value.path) || (isDemo.test(one.value.path) ? false : undefined)
      case 'list':
        return !this.language.isEmptyFalse || one.items.length > 0
      case 'object':
        return !this.language.isEmptyFalse || one.members.size > 0 || Boolean(one.reads ?? one.type)
      default:
        return true
    }
  }

  /** Takes the branch for a test: the one that holds, or for unknown values the one of this execution path. */
  decide(one: Thing, place?: object): boolean {
    const known = this.truthOf(one)
    if (known !== undefined) this.isRouteAsked = false
    const holds = known ?? this.choose(place)
    if (isMissed(one)) this.miss()
    return holds
  }

  choose(place?: object): boolean {
    if (this.isSettled) return false
    const decision = this.decisions[this.taken.length] ?? false
    this.taken.push(decision)
    this.places.push(place)
    // `if (openPaths.includes(request.path)) …`, where the list isn't known
    this.ofRoute.push(this.isRouteAsked)
    this.isRouteAsked = false
    return decision
  }
}
