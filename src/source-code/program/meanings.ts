import { onceIn } from '../../base/once-in'
import type { Field, Type, TypeCode } from '../code'
import { typeRules } from '../types/type-rules'
import { joinParts } from './links/csharp-parts'
import { importsTypes, type Names } from './names'
import type { Located, Module, Typed, Value } from './values'

/** The meaning of a type as it is written. */
export type Meaning =
  /** A type of the project. */
  | { is: 'defined'; code: TypeCode; module: Module; bound: ReadonlyMap<string, Typed> }
  /** One of the language's or of a package: its name, without the package in languages that import by name. */
  | { is: 'foreign'; name: string; of: Typed[]; module: Module }
  /** No name, but a form: a list, a union. */
  | { is: 'form'; type: Exclude<Type, { is: 'named' }>; typed: Typed }

/** The fields of a named type, or of one that is written out where it is used. */
export const fieldsIn = (meaning: Meaning): readonly Field[] | undefined => {
  if (meaning.is === 'defined') return meaning.code.fields
  return meaning.is === 'form' && meaning.type.is === 'object' ? meaning.type.fields : undefined
}

/** One that a function made for somebody is known by what it was made with, and not by its code alone. */
const asType = (value: Value | undefined): Value | undefined =>
  (value?.is === 'type' && !value.scope) ||
  // `const { Model } = require('sequelize')`
  (value?.is === 'outside' && value.data === undefined && !value.path.endsWith(')'))
    ? value
    : undefined

/** An alias that leads to itself ends somewhere. */
const mostAliases = 20

export class Meanings {
  readonly #known = new WeakMap<Type, Meaning>()
  readonly #inheriting = new Set<Module>()
  /** The names within each name. */
  readonly #parts = new Map<string, readonly string[]>()

  constructor(private readonly names: Names) {}

  of(typed: Typed, aliases = 0): Meaning {
    const { type, module, bound } = typed
    if (type.is !== 'named') return { is: 'form', type, typed }
    const parameter = bound?.get(type.name)
    if (parameter && aliases < mostAliases) return this.of(parameter, aliases + 1)
    // Most types have no parameters, and what they build on and hold is asked for all the time.
    const isAlone = !bound || (bound.size === 0 && importsTypes.has(module.language))
    const known = isAlone ? this.#known.get(type) : undefined
    if (known) return known
    const meaning = this.#named(typed, type, module, aliases)
    if (isAlone) this.#known.set(type, meaning)
    return meaning
  }

  #named(typed: Typed, type: Type & { is: 'named' }, module: Module, aliases: number): Meaning {
    const { bound } = typed
    const of = type.of.map((one): Typed => ({ type: one, module, ...(bound && { bound }) }))
    const exact = this.names.program.isShared(type.name)
      ? this.find(module, `${type.name}\`${of.length}`)
      : undefined
    const found = exact?.is === 'type' ? exact : this.#above(module, type, this.find(module, type.name))
    if (found?.is !== 'type') {
      const name = found?.is === 'outside' ? found.path : type.name
      return { is: 'foreign', name: typeRules[module.language].alike?.(name) ?? name, of, module }
    }
    const { code } = found
    // A program may have a class `List` that is no `List<T>`.
    const isOther = module.language === 'csharp' && of.length > 0 && code.parameters.length === 0
    if (isOther && /^\w+$/.test(type.name)) return { is: 'foreign', name: type.name, of, module }
    // Some programs keep parts of their framework beside their own.
    if (found.module.code.space.startsWith('Illuminate\\'))
      return { is: 'foreign', name: code.name, of, module }
    const names = new Map(
      code.parameters.flatMap((name, index) => {
        const one = of[index] ?? (of.length === 0 ? bound?.get(name) : undefined)
        return one ? [[name, one]] : []
      }),
    )
    if (code.sort === 'alias' && code.type && aliases < mostAliases && !this.#writesItself(found)) {
      const meant = { type: code.type, module: found.module, bound: names }
      // `type Result<T> = std::result::Result<T, Error>` stands for the one whose name it takes.
      if (code.type.is === 'named' && code.type.name === code.name) {
        const parts = code.type.of.map((one): Typed => ({ ...meant, type: one }))
        return { is: 'foreign', name: code.name, of: parts, module: found.module }
      }
      return this.of(meant, aliases + 1)
    }
    joinParts(this.names.program, code, found.module)
    return { is: 'defined', code, module: found.module, bound: names }
  }

  /** `struct CarId(u64)` with an `impl Serialize`, `type Kind int` with a `MarshalText`: more than that number. */
  #writesItself({ code, module }: Located<'type'>): boolean {
    const has = (method: string) =>
      this.names.methods.methodOf(module, `${code.name}.${method}`) !== undefined
    if (module.language === 'go') return has('MarshalJSON') || has('MarshalText')
    if (module.language !== 'rust' || JSON.stringify(code.marks).includes('Serialize')) return false
    return has('serialize') || this.names.methods.implementing(module, code.name, 'serialize') !== undefined
  }

  /** `class LoginView(LoginView)` builds on the one that it takes the name of. */
  #above(module: Module, type: Type & { is: 'named' }, found: Value | undefined): Value | undefined {
    if (found?.is !== 'type' || !found.code.bases.includes(type)) return found
    const taken = module.code.imports.find(({ local }) => local === type.name)
    return taken ? this.names.brought(module, taken, 'type') : found
  }

  /** The definition of a name such as `User` or `models.User`. */
  find(module: Module, name: string): Value | undefined {
    if (module.language === 'php' && name.includes('\\')) return this.#spaced(module, name.replace(/^\?/, ''))
    const full =
      module.language === 'java'
        ? /^([a-z]\w*(?:\.[a-z]\w*)*)\.([A-Z]\w*)((?:\.[A-Z]\w*)*)$/.exec(name)
        : null
    if (full) return this.#inPackage(module, full[1]!, full[2]!, full[3]!.split('.').slice(1))
    const imported = name.startsWith('import(') && /^import\(['"](.+?)['"]\)(?:\.(\w+))?$/.exec(name)
    if (imported) return this.#among(module, imported[1]!, imported[2])
    const [first = '', ...rest] = onceIn(this.#parts, name, () =>
      name.replace(/^\\|\?$/g, '').split(/\.|::|\\/),
    )
    if (module.language === 'csharp' && rest.length > 0) {
      const named = this.names.spaces.inSpaceOf(module, [first, ...rest.slice(0, -1)].join('.'), rest.at(-1)!)
      if (named) return named
    }
    let found = this.names.find(module, first, 'type')
    if (!found && module.language === 'java') found = this.#inherited(module, first)
    // `const User = require('./user')`
    if (!found && module.language === 'javascript') found = asType(this.names.find(module, first, 'value'))
    // `OrderId = uuid.UUID`
    if ((!found || found.is === 'outside') && rest.length === 0 && module.language === 'python') {
      const meant = this.names.find(module, first, 'value')
      if (meant?.is === 'type' || (meant?.is === 'outside' && !meant.path.endsWith(')'))) found = meant
    }
    // `db.Model`: the type belongs to a value, which may have come from another file.
    if (rest.length > 0 && (!found || found.is === 'outside')) {
      found = this.names.find(module, first, 'value') ?? found
    }
    for (const part of rest) {
      if (found?.is === 'module') {
        found = found.modules
          .map((one) => this.names.exported(one, part, 'type'))
          .find((one) => one !== undefined)
      } else if (found?.is === 'type') {
        const code = found.code.inner.find((one) => one.name === part)
        // `OrderError::Missing { id }` is an `OrderError`.
        if (module.language === 'rust' && found.code.fields.some(({ name }) => name === part)) continue
        found = code && { is: 'type', code, module: found.module, statics: new Map() }
      } else if (found?.is === 'outside')
        found = this.#spacedBy(module, first, part) ?? { ...found, path: `${found.path}.${part}` }
      else {
        // A full path, which needs no import.
        const last = rest.at(-1)!
        if (module.language === 'rust') {
          return this.names.brought(
            module,
            { imported: last, from: [first, ...rest.slice(0, -1)].join('::') },
            'type',
          )
        }
        const whole = this.names.find(module, last, 'type')
        return whole ?? (found && { is: 'outside', path: last })
      }
    }
    return found
  }

  /** `using Messages = Shop.Web.Messages;` in C#, and then `Messages.CountCars` */
  #spacedBy(module: Module, alias: string, imported: string): Value | undefined {
    const above = module.code.imports.find(({ local }) => local === alias)
    if (module.language !== 'csharp' || !above) return undefined
    const type = this.names.brought(module, { imported, from: `${above.from}.${above.imported}` }, 'type')
    return type.is === 'type' ? type : undefined
  }

  /** `class Cars implements CarService { Colour find() }`, where the interface has a type of that name within */
  #inherited(module: Module, name: string): Value | undefined {
    // What a type builds on is looked for in the same way.
    if (this.#inheriting.has(module)) return undefined
    this.#inheriting.add(module)
    try {
      for (const { code } of module.types.values())
        for (const base of code.bases) {
          const of = this.of({ type: base, module })
          const inner = of.is === 'defined' ? of.code.inner.find((one) => one.name === name) : undefined
          if (of.is === 'defined' && inner)
            return { is: 'type', code: inner, module: of.module, statics: new Map() }
        }
      return undefined
    } finally {
      this.#inheriting.delete(module)
    }
  }

  /** `shop.model.Car.Colour`, which needs no import */
  #inPackage(module: Module, from: string, imported: string, inner: readonly string[]): Value | undefined {
    const outer = this.names.brought(module, { imported, from }, 'type')
    // One of another package may have the same name.
    if (outer.is !== 'type' || outer.module.code.space !== from)
      return { is: 'outside', path: [imported, ...inner].join('.') }
    const code = inner.reduce<TypeCode | undefined>(
      (type, part) => type?.inner.find((one) => one.name === part),
      outer.code,
    )
    return code && { is: 'type', code, module: outer.module, statics: new Map() }
  }

  /** `import('./user').User`, and without a name what that file gives */
  #among(module: Module, from: string, imported = '*'): Value {
    const type = this.names.brought(module, { imported, from }, 'type')
    return type.is === 'type' ? type : this.names.brought(module, { imported, from }, 'value')
  }

  /** `\\App\\Models\\User` is that one, `Models\\User` one below an import or below here. */
  #spaced(module: Module, name: string): Value {
    const parts = name.split('\\').filter(Boolean)
    const imported = parts.pop()!
    const { imports, space } = module.code
    const above = name.startsWith('\\') ? undefined : imports.find(({ local }) => local === parts[0])
    const start = above
      ? [above.from, above.imported, ...parts.slice(1)]
      : [...(name.startsWith('\\') ? [] : [space]), ...parts]
    return this.names.brought(module, { imported, from: start.filter(Boolean).join('\\') }, 'type')
  }

  /** The types that a definition builds on, as seen with what its parameters stand for. */
  bases(meaning: Meaning & { is: 'defined' }): Typed[] {
    return meaning.code.bases.map((type) => ({ type, module: meaning.module, bound: meaning.bound }))
  }
}
