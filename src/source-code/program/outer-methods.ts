import { onceIn } from '../../base/once-in'
import { groupBy } from '../../openapi/import/group-by'
import { named, type TypeCode } from '../code'
import type { GoPackages } from './go-packages'
import { isInReach } from './links/csharp'
import type { Program } from './program'
import type { Located, Module, Typed, Value } from './values'

/** Finds methods that stand outside of their types, and those that a program adds to the types of others. */
export class OuterMethods {
  readonly #methods = new WeakMap<Module, ReadonlyMap<string, Located<'function'>>>()
  readonly #methodsByType = new WeakMap<
    readonly Module[],
    ReadonlyMap<string, readonly (readonly [string, Located<'function'>])[]>
  >()
  readonly #keeping = new WeakMap<TypeCode, readonly Typed[]>()
  readonly #extensions = new Map<string, Value | undefined>()
  readonly #extending = new Map<string, readonly Located<'function'>[]>()

  constructor(
    private readonly program: Program,
    private readonly packages: GoPackages,
  ) {}

  /** The methods of a type of Go, in whatever file of its package they stand. */
  methodsOf(module: Module, type: string): readonly Located<'function'>[] {
    const files = this.packages.siblings(module)
    const known = this.#methodsByType.get(files) ?? groupBy(methodsIn(files), ([owner]) => owner)
    this.#methodsByType.set(files, known)
    return known.get(type)?.map(([, one]) => one) ?? []
  }

  /** A method that stands outside of its type, as `Type.method`. */
  methodOf(module: Module, name: string): Located<'function'> | undefined {
    const [first] = this.packages.siblings(module)
    const found = first && this.#outerMethods(first, module).get(name)
    return found && { ...found }
  }

  /** Those of a whole package are looked up again and again. */
  #outerMethods(first: Module, module: Module): ReadonlyMap<string, Located<'function'>> {
    const known = this.#methods.get(first)
    if (known) return known
    const methods = new Map<string, Located<'function'>>()
    for (const { methods: own, scope } of this.packages.siblings(module)) {
      for (const [name, code] of own) {
        if (!methods.has(name)) methods.set(name, { is: 'function', code, scope })
      }
    }
    this.#methods.set(first, methods)
    return methods
  }

  /** Methods of Rust may stand in another file of the crate than their type, or be those of all types that fit. */
  implementing({ path, language }: Module, type: string, name: string): Located<'function'> | undefined {
    if (language !== 'rust') return undefined
    const crate = path.slice(0, path.lastIndexOf('src/') + 4)
    for (const owner of [type, 'T']) {
      for (const other of this.program.definingBoth(owner, name, crate)) {
        // `mod written { impl Serialize for Id { … } }` stands in the same file.
        for (const one of [other, ...other.inner.values()]) {
          const code = one.methods.get(`${owner}.${name}`)
          if (code) return { is: 'function', code, scope: one.scope }
        }
      }
    }
    // Default methods are defined in the trait.
    for (const trait of this.program.traitsOf(type)) {
      for (const other of this.program.definingBoth(`trait ${trait}`, name)) {
        const code = other.methods.get(`${trait}.${name}`)
        if (code) return { is: 'function', code, scope: other.scope }
      }
    }
    return undefined
  }

  /** The types of Go that implement an interface, which they do by having its methods. */
  keeping(promised: TypeCode): readonly Typed[] {
    const known = this.#keeping.get(promised)
    if (known) return known
    const [first, ...rest] = promised.methods
    const found = (first ? this.program.building('go', first.name) : []).flatMap((module) =>
      [...module.methods.keys()].flatMap((key): Typed[] => {
        const [owner = '', own] = key.split('.')
        const isOne =
          own === first!.name && rest.every((one) => this.methodOf(module, `${owner}.${one.name}`))
        return isOne ? [{ type: named(owner), module }] : []
      }),
    )
    this.#keeping.set(promised, found)
    return found
  }

  /** An interface often has a single implementation besides those of tests. */
  keeper(promised: TypeCode): Typed | undefined {
    const all = this.keeping(promised).filter(({ type }) => type.is === 'named' && !standsIn.test(type.name))
    return all.length === 1 ? all[0] : undefined
  }

  /** `impl Paths for Scope` lets the types of packages do more. */
  taught({ language }: Module, type: string, name: string): Value | undefined {
    if (language !== 'rust') return undefined
    return onceIn(this.#extensions, `${type}.${name}`, () => {
      for (const owner of [type, 'T']) {
        for (const other of this.program.definingBoth(owner, name)) {
          const code = other.methods.get(`${owner}.${name}`)
          if (code) return { is: 'function', code, scope: other.scope }
        }
      }
      return undefined
    })
  }

  /**
   * Functions that can be called as if they were methods of their first argument. Those that a file sees come first, and
   * of these the ones of its own namespace.
   */
  extensions(module: Module, name: string): readonly Located<'function'>[] {
    const { space, imports } = module.code
    const farAway = ({ scope }: Located<'function'>) => {
      const other = scope.module.code.space
      if (!isInReach(this.program, module.path, scope.module.path)) return 3
      if (!other || `${space}.`.startsWith(`${other}.`)) return 0
      return imports.some(({ from, local }) => local === '*' && from === other) ? 1 : 2
    }
    return onceIn(this.#extending, `${module.path} ${name}`, () =>
      this.program
        .defining(module.language, name)
        .flatMap((other) => [...other.types.values()].flatMap((type) => extensionsIn(other, type, name)))
        .toSorted((one, another) => farAway(one) - farAway(another)),
    )
  }
}

const methodsIn = (files: readonly Module[]) =>
  files.flatMap(({ methods, scope }) =>
    Array.from(
      methods,
      ([name, code]) => [name.split('.', 1)[0]!, { is: 'function', code, scope } as const] as const,
    ),
  )

const extensionsIn = ({ scope }: Module, self: Located<'type'>, name: string): Located<'function'>[] =>
  self.code.methods
    .filter((one) => one.name === name && one.parameters[0]?.marks.some((mark) => mark.name === 'this'))
    .map((code) => ({ is: 'function', code, scope, self }))

/** Tests have types of their own in place of the real ones. */
const standsIn = /mock|fake|stub/i
