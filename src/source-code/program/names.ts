import { onceIn } from '../../base/once-in'
import { groupBy } from '../../openapi/import/group-by'
import type { Expression, Import, SourceCode } from '../code'
import { packageName } from '../languages/go'
import type { LanguageId } from '../languages/languages'
import { valueOfData } from './data'
import { GoPackages } from './go-packages'
import { ScriptPaths } from './links/javascript'
import { nuxtFolder } from './links/nuxt'
import { folderOf, joined } from './links/paths'
import { pythonModule } from './links/python'
import { declaredModule, otherCrate, rustModule } from './links/rust'
import { OuterMethods } from './outer-methods'
import type { Program } from './program'
import { Spaces, typeIn } from './spaces'
import type { Module } from './values'
import { isKnown, outside, unknown, type Value } from './values'

/** Values and types have names of their own. */
type Kind = 'value' | 'type'
/** A file may export something else under a name than what the name means within the file. */
type Sort = Kind | `${Kind} for others`

/** Finds what a name means in a file: a definition of its own, an import, or a definition of a file beside it. */
export class Names {
  readonly #scripts: ScriptPaths
  readonly #busy: { module: Module; name: string; sort: Sort }[] = []
  /** Files that were searched without success: they may re-export each other. */
  #tried = new Search()
  readonly #values = new WeakMap<Expression, Value>()
  readonly #lists = new Map<Module, ReadonlySet<string> | undefined>()
  readonly #passed = new WeakMap<Module, readonly { from: string; other: Module | undefined }[]>()
  readonly #files = new WeakMap<Module, Map<string, Module | undefined>>()
  readonly #crates = new Map<string, Module | undefined>()
  readonly #imports = new WeakMap<SourceCode, ReadonlyMap<string, readonly Import[]>>()
  readonly #data = new Map<string, Value | undefined>()
  /** In Rust, the meaning of a name never changes, and many files re-export all of others. */
  readonly #unchanging = new WeakMap<Module, Map<string, Value | undefined>>()

  readonly #packageNames = new Map<string, string>()
  readonly packages: GoPackages
  readonly spaces: Spaces
  readonly methods: OuterMethods

  constructor(
    readonly program: Program,
    /** Runs a file that has not run yet, in languages where importing a file runs it. */
    run: (module: Module) => void,
    evaluate: (expression: Expression, module: Module) => Value,
    /** Whether the scan knows something of a package under this name, or below it. */
    private readonly isFamiliar: (path: string) => boolean,
  ) {
    this.#scripts = new ScriptPaths(program)
    this.packages = new GoPackages(program)
    this.spaces = new Spaces(program)
    this.methods = new OuterMethods(program, this.packages)
    this.run = (module) => module.state === 'fresh' && this.#apart(() => run(module))
    this.evaluate = (expression, module) => this.#apart(() => evaluate(expression, module))
  }

  private readonly run: (module: Module) => void
  private readonly evaluate: (expression: Expression, module: Module) => Value

  /** Code that runs during a search begins searches of its own. */
  #apart<Result>(follow: () => Result): Result {
    const before = this.#tried
    this.#tried = new Search()
    try {
      return follow()
    } finally {
      this.#tried = before
    }
  }

  /** Looks into a file once in each search. */
  #onceIn(module: Module, name: string, sort: Sort, search: () => Value | undefined): Value | undefined {
    // A file that takes a name from another that takes it from the first: neither has it.
    for (const one of this.#busy) {
      if (one.name === name && one.module === module && one.sort === sort) return undefined
    }
    if (this.#tried.has(module, name, sort)) return undefined
    this.#busy.push({ module, name, sort })
    try {
      const found = search()
      if (!found) this.#tried.add(module, name, sort)
      return found
    } finally {
      this.#busy.pop()
      if (this.#busy.length === 0 && !this.#tried.isEmpty) this.#tried = new Search()
    }
  }

  /** What the name means at the top of this file; undefined for what no file of the project defines. */
  find(module: Module, name: string, kind: Kind): Value | undefined {
    const own = kind === 'type' ? typeIn(module, name) : this.#own(module, name)
    if (own) return own
    const search = () =>
      this.#onceIn(
        module,
        name,
        kind,
        () => this.#imported(module, name, kind) ?? this.#neighbours(module, name, kind),
      )
    // A search within another one may end early, where that has been.
    const isSteady = module.language === 'rust' || (kind === 'type' && importsTypes.has(module.language))
    if (!isSteady || this.#busy.length > 0) return search()
    const known = this.#unchanging.get(module) ?? new Map<string, Value | undefined>()
    this.#unchanging.set(module, known)
    return onceIn(known, `${kind} ${name}`, search)
  }

  #own(module: Module, name: string): Value | undefined {
    const later = module.later.get(name)
    if (later) {
      module.later.delete(name)
      module.scope.names.set(name, later())
    }
    return module.scope.names.get(name)
  }

  /** The file that a relative import, or one of the same project, means. */
  moduleAt(specifier: string, from: Module): Module | undefined {
    const known = this.#files.get(from) ?? new Map<string, Module | undefined>()
    this.#files.set(from, known)
    return onceIn(known, specifier, () => {
      const path =
        from.language === 'python'
          ? pythonModule(this.program, specifier, from.path)
          : this.#scripts.find(specifier, from.path)
      return path === undefined ? undefined : this.program.module(path)
    })
  }

  /** `require('./settings')` may mean a file of data, too. */
  dataAt(specifier: string, from: Module): Value | undefined {
    const path = specifier.startsWith('.') ? joined(folderOf(from.path), specifier) : undefined
    return path && !/\.(?!json$)\w+$/.test(path)
      ? onceIn(this.#data, path, () => {
          const source = this.program.excerpt(
            path.replace(/(?:\.json)?$/, '.json'),
            1,
            Number.POSITIVE_INFINITY,
          )
          try {
            return source && source.length < mostData ? valueOfData(JSON.parse(source)) : undefined
          } catch {
            return undefined // not valid JSON, perhaps half written
          }
        })
      : undefined
  }

  /** `import shop.prices` makes the name `shop`: its modules are reached through the package. */
  moduleWithin(module: Module, name: string): Module | undefined {
    return module.path.endsWith('__init__.py') ? this.moduleAt(`.${name}`, module) : undefined
  }

  /** A folder without a file of its own is a package, too: `import shop.prices` reaches what lies in it. */
  reached(module: Module, path: string): Value | undefined {
    if (module.language !== 'python') return undefined
    const root = path.slice(0, path.indexOf('.') >>> 0)
    const named = this.#importsOf(module).get(root)
    const isNamed = named?.some(({ imported, from }) => imported === '*' && from === root)
    const other = isNamed ? this.moduleAt(path, module) : undefined
    return other && { is: 'module', modules: [other] }
  }

  #imported(module: Module, name: string, kind: Kind): Value | undefined {
    // `use crate::prelude::*` brings none of these: they say where this file itself stands.
    if (isPlace.test(name) && module.language === 'rust') return undefined
    const imports = this.#importsOf(module)
    const [found] = imports.get(name) ?? []
    if (found) return this.brought(module, found, kind)
    const renamed = module.language === 'go' ? this.packages.renamedIn(module).get(name) : undefined
    if (renamed) return this.brought(module, renamed, kind)
    // What stands in the same package comes before `import javax.persistence.*`.
    const { language, code } = module
    const isAround = (space: string) =>
      space === code.space || (language === 'csharp' && `${code.space}.`.startsWith(`${space}.`))
    const beside =
      language === 'csharp' || (language === 'java' && imports.has('*'))
        ? this.spaces.named(module, name, isAround)
        : undefined
    if (beside) return beside
    let known: Value | undefined
    for (const one of imports.get('*') ?? []) {
      // In Python, a file that has not run yet exports nothing.
      if (language === 'python' && this.moduleAt(one.from, module)?.state === 'fresh') continue
      const value = this.#among(module, name, one.from, kind)
      if (value.is !== 'outside') return value
      // `use actix_web::web::*`
      if (!this.isFamiliar(value.path)) continue
      if (language !== 'csharp') return value
      // The next namespace may have a type of that name.
      known ??= value
    }
    return known
  }

  /** A name from an import of all names. In Rust, the file's own modules hide imported ones. */
  #among(module: Module, name: string, from: string, kind: Kind): Value {
    const value = this.brought(module, { imported: name, from }, kind)
    const isOther = value.is === 'module' && module.language === 'rust'
    const own = isOther ? declaredModule(this.program, module, name) : undefined
    return own ? { is: 'module', modules: [own] } : value
  }

  /** Those of a file, by the names that they have there. */
  #importsOf({ code }: Module): ReadonlyMap<string, readonly Import[]> {
    const known = this.#imports.get(code)
    if (known) return known
    const imports = groupBy(code.imports, ({ local }) => local)
    this.#imports.set(code, imports)
    return imports
  }

  /** What an import brings into a file. */
  brought(module: Module, { imported, from }: Pick<Import, 'imported' | 'from'>, kind: Kind): Value {
    switch (module.language) {
      case 'javascript': {
        const other = this.moduleAt(from, module)
        const name = this.#scripts.packageNamed(from)
        const data = other ? undefined : this.dataAt(from, module)
        if (data) {
          const isWhole = /^(?:\*|default)$/.test(imported) || data.is !== 'object'
          return (isWhole ? data : data.members.get(imported)) ?? unknown
        }
        if (!other) return outside(/^(?:\*|default)$/.test(imported) ? name : `${name}.${imported}`)
        if (imported === '*') {
          // `import create = require('./app')`: a file may give a single thing, and no names.
          const whole = this.exported(other, '*', kind)
          return whole && whole.is !== 'object' && isKnown(whole) ? whole : { is: 'module', modules: [other] }
        }
        return this.exported(other, imported, kind) ?? outside(`${from}.${imported}`)
      }
      case 'python': {
        const other = this.moduleAt(from, module)
        if (imported === '*') return other ? { is: 'module', modules: [other] } : outside(from)
        const value = other && this.exported(other, imported, kind)
        // What was made there hides a file of the same name: `from .orders import orders`.
        if (value && (value.is !== 'outside' || value.data || value.args)) return value
        const inner = this.moduleAt(/\.$/.test(from) ? `${from}${imported}` : `${from}.${imported}`, module)
        return inner ? { is: 'module', modules: [inner] } : (value ?? outside(`${from}.${imported}`))
      }
      case 'go': {
        const modules = this.packages.imported(from)
        const name = onceIn(this.#packageNames, from, () => packageName(from))
        // `import . "shop/common"` brings in each name by itself.
        if (imported !== '*') {
          const found = modules.map((one) => this.exported(one, imported, kind)).find(Boolean)
          return found ?? outside(`${name}.${imported}`)
        }
        return modules.length > 0 ? { is: 'module', modules } : outside(name)
      }
      case 'rust': {
        const other = rustModule(this.program, from, module) ?? this.#throughImport(from, module)
        if (other && imported === '*') return { is: 'module', modules: [other] }
        const value = other && this.exported(other, imported, kind)
        if (value) return value
        const inner = rustModule(this.program, from ? `${from}::${imported}` : imported, module)
        return inner
          ? { is: 'module', modules: [inner] }
          : outside(
              (from && imported !== '*' ? `${from}::${imported}` : from || imported).replaceAll('::', '.'),
            )
      }
      default: {
        const type = this.spaces.named(module, imported, (space) => space === from)
        if (type) return type
        // `import static shop.Paths.USERS`
        const [, place = '', owner] = /^(.*)\.([A-Z]\w*)$/.exec(from) ?? []
        // `import static org.springframework.http.ResponseEntity.ok`
        const whole = `${owner}.${imported}`
        const isOfPackage = kind === 'value' && this.isFamiliar(whole)
        const holder =
          owner &&
          (this.spaces.named(module, owner, (space) => space === place) ??
            (isOfPackage ? undefined : this.spaces.named(module, owner, () => true)))
        if (holder)
          return this.evaluate(
            { is: 'member', of: { is: 'name', name: owner }, name: imported },
            holder.module,
          )
        if (isOfPackage) return outside(whole)
        return outside(imported === '*' ? from : imported)
      }
    }
  }

  /** The export of a file under this name. */
  exported(module: Module, name: string, kind: Kind): Value | undefined {
    this.run(module)
    const sort = kind === 'type' ? 'type for others' : 'value for others'
    return this.#onceIn(module, name, sort, () => this.#exported(module, name, kind))
  }

  #exported(module: Module, name: string, kind: Kind): Value | undefined {
    const { exports } = module.code
    if (!exports) return this.find(module, name, kind)
    const listed = exports.find((one) => one.as === name && (name !== '*' || one.value))
    // A file with a list of exports has no value of its own: importing it gives all of them.
    if (name === '*' && !listed && exports.length > 0 && module.language === 'javascript') return undefined
    if (listed?.from !== undefined) {
      const imported = listed.value?.is === 'name' ? listed.value.name : '*'
      return this.brought(module, { imported, from: listed.from }, kind)
    }
    if (listed?.value) {
      const named = listed.value.is === 'name' ? this.find(module, listed.value.name, kind) : undefined
      return named ?? (kind === 'value' ? this.#made(listed.value, module) : undefined)
    }
    for (const from of this.#passedOn(module, name)) {
      const value = this.#among(module, name, from, kind)
      // `export const users = pgTable(…)` is what a package makes, and surely there.
      const other = module.language === 'javascript' ? this.moduleAt(from, module) : undefined
      if (value.is !== 'outside' || (other && this.#listed(other)?.has(name))) return value
    }
    // Languages that list what they pass on still show what they define.
    if (module.language !== 'javascript') return this.find(module, name, kind)
    if (exports.length === 0) return kind === 'value' ? this.#commonJs(module, name) : module.types.get(name)
    // `export * from '@prisma/client'`: what no file of the program gives comes from there.
    const [only, ...others] = exports.flatMap(({ as, from }) =>
      as === '*' && from !== undefined && !this.moduleAt(from, module) ? [from] : [],
    )
    const isPackage = only !== undefined && others.length === 0 && !only.startsWith('.')
    return isPackage && !/^(?:\*|default)$/.test(name)
      ? outside(`${this.#scripts.packageNamed(only)}.${name}`)
      : undefined
  }

  /** The files of which all exports are re-exported, perhaps with this name: `export * from './users'`. */
  #passedOn(module: Module, name: string): readonly string[] {
    const isScript = module.language === 'javascript'
    const all =
      this.#passed.get(module) ??
      passedOnAsWhole(module).map((from) => ({
        from,
        other: isScript ? this.moduleAt(from, module) : undefined,
      }))
    this.#passed.set(module, all)
    return all.flatMap(({ from, other }) =>
      !isScript || (other && this.#listed(other)?.has(name) !== false) ? [from] : [],
    )
  }

  /** `import * as routes from './routes'` has a member for each of these. */
  membersOf(module: Module): readonly string[] {
    this.run(module)
    const listed = this.#listed(module)
    if (listed) return [...listed]
    const all = this.#commonJs(module, '*')
    return all?.is === 'object' ? [...all.members.keys()] : []
  }

  /** Whether a script surely has no export of this name. */
  lacks(module: Module, name: string): boolean {
    return module.language === 'javascript' && this.#listed(module)?.has(name) === false
  }

  /** The names of all exports of a script; undefined where they can't be known. */
  #listed(module: Module): ReadonlySet<string> | undefined {
    if (this.#lists.has(module)) return this.#lists.get(module)
    // Files may re-export each other: then this is asked again before it is known.
    this.#lists.set(module, undefined)
    const { exports = [] } = module.code
    if (exports.length === 0) return undefined
    const names = new Set<string>()
    for (const { as, from } of exports) {
      if (as !== '*') names.add(as)
      // `export = rules`
      else if (from === undefined) return undefined
      else {
        const other = this.moduleAt(from, module)
        const inner = other && this.#listed(other)
        if (other && !inner) return undefined
        for (const one of inner ?? []) names.add(one)
      }
    }
    this.#lists.set(module, names)
    return names
  }

  /** `export default new Settings()`: all importers get the same instance. */
  #made(expression: Expression, module: Module): Value {
    const known = this.#values.get(expression)
    if (known) return known
    const value = this.evaluate(expression, module)
    if (module.state === 'done') this.#values.set(expression, value)
    return value
  }

  /** `module.exports = …`, `exports.name = …` */
  #commonJs(module: Module, name: string): Value | undefined {
    const holder = module.scope.names.get('module')
    const all = holder?.is === 'object' ? holder.members.get('exports') : undefined
    // `module.exports = require('./rules')`
    const [other] = all?.is === 'module' && name !== '*' ? all.modules : []
    if (other) return this.exported(other, name, 'value')
    const member = all?.is === 'object' ? all.members.get(name) : undefined
    return member ?? (name === 'default' || name === '*' ? all : undefined)
  }

  /** `use shop::{paths}; use paths::USERS;` */
  #throughImport(from: string, module: Module): Module | undefined {
    const [first, ...rest] = from.split('::')
    const by = module.code.imports.find(({ local }) => local === first)
    if (!by?.from || by.from === from || by.from.startsWith('self::')) return undefined
    const place = by.imported === '*' ? [by.from] : [by.from, by.imported]
    return rustModule(this.program, [...place, ...rest].join('::'), module)
  }

  /** The file that declares a variable of the package: any other may set it. */
  holding(module: Module, name: string): Module | undefined {
    if (module.language !== 'go' || !this.packages.declaredBy(module).has(name)) return undefined
    return this.packages.siblings(module).find((one) => one.later.delete(name) || one.scope.names.has(name))
  }

  #neighbours(module: Module, name: string, kind: Kind): Value | undefined {
    switch (module.language) {
      case 'go': {
        const home = this.packages.declaredBy(module).get(name)
        if (!home) return undefined
        // Its variables are there from the beginning.
        this.run(home)
        return kind === 'type' ? home.types.get(name) : this.#own(home, name)
      }
      case 'java':
      case 'csharp':
      case 'php':
        return (
          this.spaces.seenFrom(module, name) ??
          (module.language === 'php' && kind === 'value' ? this.#helper(name) : undefined)
        )
      case 'rust': {
        // `shop_items::routes()` names another crate of the workspace without an import.
        const isOwn = isPlace.test(name)
        const found = isOwn
          ? rustModule(this.program, name.replace('::', ''), module)
          : (module.inner.get(name) ?? onceIn(this.#crates, name, () => otherCrate(this.program, name)))
        return found && { is: 'module', modules: [found] }
      }
      case 'javascript':
        return (
          (kind === 'type'
            ? this.program
                .defining('javascript', `global ${name}`)
                .map(({ types }) => types.get(name))
                .find(Boolean)
            : undefined) ?? this.#shared(module, name, kind)
        )
      default:
        return undefined
    }
  }

  /** What the files of a server of Nuxt get without an import. */
  #shared(module: Module, name: string, kind: Kind): Value | undefined {
    const files = this.program.defining('javascript', `shared ${name}`).filter((one) => one !== module)
    const home = files.length > 0 ? nuxtFolder(this.program, module.path) : undefined
    const own = files.find(({ path }) => home !== undefined && nuxtFolder(this.program, path) === home)
    return own && this.exported(own, name, kind)
  }

  /** A function of PHP that stands outside of any class, whichever file that is. */
  #helper(name: string): Value | undefined {
    for (const other of this.program.defining('php', `${name}()`)) {
      this.run(other)
      const found = other.scope.names.get(name)
      if (found?.is === 'function') return found
    }
    return undefined
  }
}

/** `export * from './users'` */
const passedOnAsWhole = ({ code: { exports = [] } }: Module): string[] =>
  exports.flatMap(({ as, from }) => (as === '*' && from !== undefined ? [from] : []))

/** Which type an import means there, no line of the program changes. */
export const importsTypes = new Set<LanguageId>(['go', 'java', 'php', 'csharp'])

/** Names that were looked for in vain, by the files in which. */
class Search {
  readonly #names: Partial<Record<Sort, Map<Module, Set<string>>>> = {}
  isEmpty = true

  has(module: Module, name: string, sort: Sort): boolean {
    return this.#names[sort]?.get(module)?.has(name) ?? false
  }

  add(module: Module, name: string, sort: Sort): void {
    this.#names[sort] ??= new Map()
    const names = this.#names[sort].get(module)
    if (names) names.add(name)
    else this.#names[sort].set(module, new Set([name]))
    this.isEmpty = false
  }
}

/** Longer data files are not read: they say nothing of how a program is put together. */
const mostData = 200_000

const isPlace = /^(?:crate|super|self::)$/
