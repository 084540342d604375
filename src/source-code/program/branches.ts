import type { Located, Value } from './values'

/** What was made within a branch that may not be taken: inside of the branch, none of it is in doubt. */
export class OwnWay {
  readonly names = new Set<string>()
  readonly made = new Set<Value>()
  readonly begun = new Set<Located<'object'>>()
  /** `if (…) $rules['key'] = 'required'; elseif (…) $rules['key'] = 'required'`: still, neither may be taken. */
  readonly repeated: [Located<'object'>, string][] = []

  readonly #put = new Map<Value, Set<string>>()

  constructor(readonly around?: OwnWay) {}

  /** `data['count'] = 0` */
  put(owner: Value, name: string): void {
    this.#put.set(owner, (this.#put.get(owner) ?? new Set()).add(name))
  }

  /** Whether it has surely been put there, here or on the way to here. */
  hasPut(owner: Value, name: string): boolean {
    return this.#put.get(owner)?.has(name) || (this.around?.hasPut(owner, name) ?? false)
  }

  leave(): void {
    for (const one of this.begun) one.optional = new Set(one.members.keys())
    for (const [owner, name] of this.repeated) owner.optional?.add(name)
  }

  /** One of these ways is taken for sure: what each of them has put somewhere is there, and the rest may be missing. */
  static join(ways: readonly OwnWay[], around: OwnWay): void {
    const isByAll = (owner: Value, name: string) => ways.every((one) => one.#put.get(owner)?.has(name))
    for (const { repeated } of ways)
      for (const [owner, name] of repeated)
        if (isByAll(owner, name)) around.repeated.push([owner, name])
        else owner.optional?.add(name)
    const [first] = ways
    for (const [owner, names] of first ? first.#put : [])
      for (const name of names) if (isByAll(owner, name)) around.put(owner, name)
  }
}

/** The branches around the statement that is being followed. */
export class Branches {
  /** How many of them may not be taken. */
  doubts = 0
  /** How many alternatives around the current expression decide whether it is looked at: `name in query and query[name]`. */
  alternatives = 0
  /** The same since the current function began: only these matter to its own variables. */
  ownDoubts = 0
  /** How many `catch` blocks are around it, also those of callers. */
  catching = 0
  /** The branch that is being followed in the current function. */
  way = new OwnWay()
  /** How many doubts there were when a function of Go made the value that it returned. */
  readonly givenAt = new WeakMap<Value, number>()
}
