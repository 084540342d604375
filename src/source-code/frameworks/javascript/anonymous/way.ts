import type { SignIn } from '../../../program/contract'
import type { Tracing } from '../../../program/natives'
import type { Located, Module, Value } from '../../../program/values'
import { isMissed, missing, type Thing, truthOf } from './things'

/** The request is over. */
export class End {
  /** `refused` says that an error was answered, for whatever reason. */
  constructor(
    readonly how: 'answered' | 'refused' | 'passed' | 'open',
    readonly status: string | undefined = undefined,
  ) {}
}

/** An error on its way to whoever catches it. */
export class Thrown {
  constructor(readonly error: Thing) {}
}

export interface Asked {
  method: string
  path: string
}

/** What a framework hands to middleware and handlers, before the function that hands the request on. */
export interface Handed {
  things: Thing[]
  /** What is answered where they come to their end without a word. */
  answer?: () => End | undefined
}

export type HandsOver = (way: Way, asked: Asked) => Handed

export interface Looked {
  place: 'header' | 'cookie' | 'query' | 'body' | 'session' | 'user'
  name: string
}

/** One way that a request may take: what only the running program knows is decided beforehand. */
export abstract class Way {
  /** What was decided of each test, in their order. */
  readonly taken: boolean[] = []
  /** How many of those came before the code last went on for what the request lacks. */
  missedAfter: number | undefined
  /** Code that can't be read was handed the whole request. */
  isShown = false
  /** Middleware that can't be read has let it pass: it may as well refuse it. */
  isUnsure = false
  /** People come here with a password, and may be refused for that. */
  isSigningIn = false
  /** The code looked at the address. */
  isOfAddress = false
  /** It has come to the handler. */
  isLast = false
  /** What it sees of that where it stands. */
  below = ''
  /** Strategies of passport that refused it. */
  readonly signIns: (SignIn | undefined)[] = []
  /** How a guard of a package wants people to sign in. */
  foreign: SignIn | undefined
  /** Where the code looked for something that shows who sends the request. */
  readonly looked: Looked[] = []
  /** The functions that did, and those that found nothing. */
  readonly lookers = new Set<Located<'function'>>()
  /** Whatever is decided now, the request goes on. */
  isSettled = false
  protected misses = 0

  /** What the framework has handed over: the request first. */
  handed: readonly Thing[] = []
  steps = 0

  constructor(
    readonly tracer: Tracing,
    private readonly decisions: readonly boolean[],
  ) {}

  abstract call(to: Thing, args: Thing[], self?: Thing): Thing
  abstract member(of: Thing, name: string): Thing
  /** Middleware of a package: its name says what it does. */
  abstract meet(one: Value, next: Thing): Thing
  abstract get module(): Module
  /** Whether a function of such a name is being followed. */
  abstract isWithin(names: RegExp): boolean
  /** Somebody catches what goes wrong here. */
  abstract get isPrepared(): boolean

  /** The function that is being followed. */
  protected abstract get here(): Located<'function'> | undefined

  look(place: Looked['place'], name: string): Thing {
    this.looked.push({ place, name })
    this.#noteLooker()
    return missing
  }

  #noteLooker(): void {
    const one = this.here
    if (one) this.lookers.add(one)
  }

  isRequest(one: Thing): boolean {
    return one === this.handed[0]
  }

  /** Whether what happens now is for what the request lacks. */
  get isForWho(): boolean {
    return this.missedAfter === this.taken.length
  }

  miss(): void {
    this.misses++
    this.missedAfter = this.taken.length
    this.#noteLooker()
  }

  /** Whether a test holds. */
  decide(one: Thing): boolean {
    const holds = truthOf(one) ?? this.choose()
    if (isMissed(one)) this.miss()
    return holds
  }

  choose(): boolean {
    if (this.isSettled) return false
    const decision = this.decisions[this.taken.length] ?? false
    this.taken.push(decision)
    return decision
  }
}
