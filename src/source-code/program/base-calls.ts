import type { Following } from './following'
import type { Meaning } from './meanings'
import type { Members } from './members'
import type { Call } from './natives'
import { refuses } from './overloads'
import type { Followed } from './unknown-calls'
import { type Located, type Outside, oneOf, outside, type Value } from './values'

/** Classes deeper than this say nothing new. */
const deepest = 30
const deepestOrder = 8

/** Calls of what a class takes over, from its base classes or from a type of a package. */
export class BaseCalls {
  constructor(
    private readonly tracer: Following,
    private readonly members: Members,
    private readonly calls: Followed,
  ) {}

  /** `super(…)` and `super.save()`: the method of the base class, called on the same object. */
  above({ path, self }: Outside, call: Call): Value | undefined {
    const object = self?.is === 'outside' ? self.self : self
    const name = path.split('.')[1]
    // Python asks for the class first: `super().__init__()`
    if (!name && call.module.language === 'python') return outside('super', object ? { self: object } : {})
    const typed = object?.is === 'object' ? object.type : object?.is === 'instance' ? object.typed : undefined
    const wanted = !name || /^__(?:init|construct)/.test(name) ? /^(?:constructor|__init__)$/ : name
    let meaning = typed && this.tracer.meanings.of(typed)
    const { running } = this.calls
    if (call.module.language === 'python' && meaning && object && typeof wanted === 'string')
      return this.#nextInOrder(meaning, wanted, { ...call, self: object })
    for (let depth = 0; meaning?.is === 'defined' && depth < deepest; depth++) {
      // Frameworks may follow a copy with more marks.
      const isHere = running !== undefined && meaning.code.methods.some(({ body }) => body === running.body)
      const next: Meaning | undefined = this.tracer.meanings
        .bases(meaning)
        .map((base) => this.tracer.meanings.of(base))
        .find((base) => base.is === 'defined')
      if (isHere) {
        const method = next?.is === 'defined' ? this.members.types.method(next, wanted) : undefined
        if (method && object) return this.calls.follow({ ...method, self: object }, call)
        if (typeof wanted !== 'string') return this.builtOn(meaning, object, call)
        return object && this.#ofPackage(meaning, wanted, { ...call, self: object })
      }
      meaning = next
    }
    // `new Wrapper(request) { String getParameter(String name) { return super.getParameter(name); } }`
    return meaning?.is === 'foreign' && name
      ? this.tracer.native(`${meaning.name}.${name}`, { ...call, ...(object && { self: object }) })
      : undefined
  }

  /** `class OrderSerializer(Hiding, ModelSerializer)`: what `Hiding` calls on `super()` may be the other one's. */
  #nextInOrder(type: Meaning, name: string, call: Call & { self: Value }): Value | undefined {
    const all = this.#withBases(type)
    // What several build on comes after all of them.
    const order = all.filter((one, at) => !all.slice(at + 1).some((later) => isSameType(one, later)))
    const here = order.findIndex(
      (one) => one.is === 'defined' && one.code.methods.some(({ body }) => body === this.calls.running?.body),
    )
    for (const one of here < 0 ? [] : order.slice(here + 1)) {
      const method = one.is === 'defined' ? this.members.types.method(one, name, false) : undefined
      if (method) return this.calls.follow({ ...method, self: call.self }, call)
      const found = one.is === 'foreign' ? this.tracer.native(`${one.name}.${name}`, call) : undefined
      if (found) return found
    }
    return undefined
  }

  #withBases(type: Meaning, depth = 0): Meaning[] {
    if (type.is !== 'defined' || depth > deepestOrder) return [type]
    const bases = this.tracer.meanings.bases(type).map((base) => this.tracer.meanings.of(base))
    return [type, ...bases.flatMap((base) => this.#withBases(base, depth + 1))]
  }

  /** `super().add_url_rule(rule)`, where the base class is of a package. */
  #ofPackage(meaning: Meaning & { is: 'defined' }, name: string, call: Call): Value | undefined {
    for (const typed of this.tracer.meanings.bases(meaning)) {
      const base = this.tracer.meanings.of(typed)
      const inner = base.is === 'defined' && base.code !== meaning.code
      // `class TokenGuard extends AuthGuard('jwt')`
      const maker = base.is === 'form' && base.type.is === 'of-value' ? base.type.value : undefined
      const made = maker && oneOf(this.tracer.evaluate(maker, typed.module.scope))
      const found = inner
        ? this.#ofPackage(base, name, call)
        : made?.is === 'outside'
          ? this.tracer.native(`${made.path}.${name}`, { ...call, data: made.data })
          : base.is === 'foreign' && this.tracer.native(`${base.name}.${name}`, call)
      if (found) return found
    }
    return undefined
  }

  /** The package's method of the same name, where the program's own one does not take these arguments. */
  beside(to: Located<'function'>, call: Call): Value | undefined {
    const { self, code } = to
    const typed = self?.is === 'object' ? self.type : self?.is === 'instance' ? self.typed : undefined
    if (!self || !typed || !refuses(this.tracer, to, call.args)) return undefined
    const meaning = this.tracer.meanings.of(typed)
    return meaning.is === 'defined' ? this.#ofPackage(meaning, code.name, { ...call, self }) : undefined
  }

  /** `super({ prefix: '/users' })`, where the base class is of a package: the object is an instance of that, too. */
  builtOn(meaning: Meaning & { is: 'defined' }, object: Value | undefined, call: Call): Value | undefined {
    for (const typed of this.tracer.meanings.bases(meaning)) {
      const base = this.tracer.meanings.of(typed)
      if (base.is === 'defined' && base.code !== meaning.code) {
        const made = this.builtOn(base, object, call)
        if (made) return made
      }
      // In Python, `str` and `dict` may be base classes, too: they are of no package.
      const isPart = base.is === 'foreign' && (call.module.language !== 'python' || base.name.includes('.'))
      const made = isPart ? this.tracer.native(base.name, { ...call, self: undefined }) : undefined
      if (made && object?.is === 'object') object.members.set('super', made)
      if (made) return made
    }
    return undefined
  }

  /** `parser.use_args(…)`, where `class Parser(FlaskParser)` takes that over from a package. */
  inherited({ self, path }: Outside, call: Call): Value | undefined {
    const typed = self?.is === 'object' ? self.type : self?.is === 'instance' ? self.typed : undefined
    const meaning = typed?.module.language === 'python' ? this.tracer.meanings.of(typed) : undefined
    return meaning?.is === 'defined' ? this.#ofPackage(meaning, path, call) : undefined
  }
}

const isSameType = (one: Meaning, other: Meaning): boolean =>
  one.is === 'defined'
    ? other.is === 'defined' && one.code === other.code
    : one.is === 'foreign' && other.is === 'foreign' && one.name === other.name
