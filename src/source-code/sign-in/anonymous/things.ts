import type { FunctionCode } from '../../code'
import { type Located, oneOf, type Scope, type Value } from '../../program/values'

// The values of a program while it handles one request.

export type Plain = string | number | boolean | null | undefined

export type Thing =
  /** `isMissed`: it has this value only because the request is anonymous. */
  /** `tells`: what a method of it gives, where that needs less than the whole value. */
  | {
      is: 'plain'
      value: Plain
      isMissed?: boolean
      tells?: (name: string, args: Given) => Thing | undefined
    }
  | {
      is: 'object'
      members: Map<string, Thing>
      /** Computes members that `members` lacks. */
      reads?: (name: string) => Thing | undefined
      type?: Located<'type'>
    }
  | { is: 'list'; items: Thing[] }
  | {
      is: 'function'
      code: FunctionCode
      names: Names
      self?: Thing
      /** The variable that holds it, if it has no name of its own. */
      name?: string
      /** The functions of packages that wrap it. */
      within?: string
    }
  | { is: 'native'; does: (args: Given) => Thing }
  /** Created when the program started. */
  | { is: 'started'; value: Value }
  /**
   * `isThere`: unknown, but truthy. `isMissed`: it may depend on the request being anonymous. `says`: the known parts of
   * a text.
   */
  | { is: 'unknown'; isThere?: true; isMissed?: true; says?: string }

export type Of<Kind extends Thing['is']> = Extract<Thing, { is: Kind }>

/** Arguments by their order, and those with names: `find(token, deleted=False)`. */
export type Given = Thing[] & { named?: ReadonlyMap<string, Thing> }

export const unknown: Thing = { is: 'unknown' }
export const something: Thing = { is: 'unknown', isThere: true }
/** It may depend on the request being anonymous. */
export const mayMiss: Thing = { is: 'unknown', isMissed: true }
/**
 * `if (request.user || isOpen)`: an unknown value decides in place of a missing credential. Put into a variable, it is
 * just unknown.
 */
export const elseMissed: Thing = { is: 'unknown', isMissed: true }
/** What a request may have brought that lacks something else. */
export const perhaps: Thing = { is: 'unknown' }
export const plain = (value: Plain): Of<'plain'> => ({ is: 'plain', value })
export const native = (does: (args: Given) => Thing): Thing => ({ is: 'native', does })
/** A credential that an anonymous request lacks, or the result of a lookup with it. */
export const missing: Thing = { is: 'plain', value: undefined, isMissed: true }
/** What a package finds for a missing credential: nothing, if it doesn't refuse the request. */
export const vain: Thing = { ...missing }
/** The outcome of a test that a missing credential decides. */
export const decided = (holds: boolean): Thing => ({ is: 'plain', value: holds, isMissed: true })

/** The outcome of a test; unknown where only the running program knows. */
export const tested = (holds: boolean | undefined): Thing => (holds === undefined ? unknown : plain(holds))

export const isMissing = (one: Thing | undefined): boolean =>
  one?.is === 'plain' && one.isMissed === true && one.value === undefined

/** `request.query.token ?? ''`, `header ? header.slice(7) : null` */
export const isEmpty = (one: Thing | undefined): boolean =>
  isMissing(one) || (one?.is === 'plain' && one.isMissed === true && (one.value ?? '') === '')

export const textIn = (one: Thing | undefined): string | undefined =>
  one?.is === 'plain' && typeof one.value === 'string' ? one.value : undefined

export const objectOf = (
  members: Record<string, Thing>,
  reads?: (name: string) => Thing | undefined,
): Of<'object'> => ({ is: 'object', members: new Map(Object.entries(members)), ...(reads && { reads }) })

/** Names and what they hold; the outermost are those of a function or a file that ran when the program started. */
export class Names {
  readonly own = new Map<string, Thing>()
  /** Variables that were given what a call has found: `const settings = await store.get('settings')`. */
  readonly found = new Set<string>()
  /** Credentials that were read into variables: `const { token } = request.query`. */
  credentials: Map<string, { isUnused?: boolean }> | undefined

  /** The same of those that stand alone: `const key = request.headers.get('x-api-key')`. */
  sought: Map<string, { isUnwanted?: boolean }> | undefined

  constructor(
    readonly around: Names | Scope,
    /** The value of `this`. */
    readonly self?: Thing,
  ) {}

  get scope(): Scope {
    return this.around instanceof Names ? this.around.scope : this.around
  }

  get object(): Thing | undefined {
    return this.self ?? (this.around instanceof Names ? this.around.object : undefined)
  }

  find(name: string): Thing | undefined {
    const credential = this.credentials?.get(name)
    if (credential) credential.isUnused = false
    return this.own.get(name) ?? (this.around instanceof Names ? this.around.find(name) : undefined)
  }

  soughtAs(name: string): { isUnwanted?: boolean } | undefined {
    return this.sought?.get(name) ?? (this.around instanceof Names ? this.around.soughtAs(name) : undefined)
  }

  isFound(name: string): boolean {
    if (this.own.has(name)) return this.found.has(name)
    return this.around instanceof Names && this.around.isFound(name)
  }

  /** Returns false for a variable that was declared when the program started. */
  set(name: string, value: Thing): boolean {
    if (this.own.has(name)) {
      this.own.set(name, value)
      return true
    }
    return this.around instanceof Names && this.around.set(name, value)
  }
}

/** `if config.IsOpen { clients = NewOpen() } else { clients = NewGuarded() }`: only the running program knows which. */
function isChosen(value: Value): boolean {
  if (value.is !== 'either') return false
  const types = value.of.flatMap((one) => {
    const typed = one.is === 'object' ? one.type : one.is === 'instance' ? one.typed : undefined
    return typed?.type.is === 'named' && typed.module.language === 'go' ? [typed.type.name] : []
  })
  return new Set(types).size > 1
}

/** @param isFixed whether it can't have changed since the program started */
export function started(value: Value, isFixed: boolean): Thing {
  if (isChosen(value)) return unknown
  const one =
    value.is === 'either' && value.of.every(({ is }) => is !== 'text' && is !== 'constant')
      ? oneOf(value)
      : value
  switch (one.is) {
    case 'constant':
      return isFixed || one.isSure ? plain(one.value) : unknown
    case 'text':
      return /\u0001/.test(one.text) ? something : isFixed ? plain(one.text) : unknown
    case 'function':
      return {
        is: 'function',
        code: one.code,
        names: new Names(one.scope),
        ...(one.self && { self: started(one.self, true) }),
        ...(one.name && { name: one.name }),
        ...(one.within && { within: one.within }),
      }
    case 'list':
      if (one.isTuple && one.items.length === 0) return { is: 'list', items: [] }
      // One that was empty then may have been filled since.
      return one.open || one.sure === 0 || one.items.length === 0
        ? unknown
        : { is: 'list', items: one.items.slice(0, one.sure).map((item) => started(item, isFixed)) }
    case 'object':
    case 'type':
    case 'instance':
    case 'module':
    case 'outside':
      return { is: 'started', value: one }
    default:
      return unknown
  }
}

export const isMissed = (one: Thing): boolean => 'isMissed' in one && one.isMissed === true
