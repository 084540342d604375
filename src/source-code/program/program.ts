import { errorText } from '../../base/error-text'
import { groupBy } from '../../openapi/import/group-by'
import { named, type SourceCode, type Type, type TypeCode } from '../code'
import { extensionMethods } from '../languages/csharp-extensions'
import { type LanguageId, languageOf } from '../languages/languages'
import { type MacroHome, RustMacros } from '../languages/rust-macros'
import { readCode } from '../read-source'
import { isTestFile } from '../test-files'
import { crateOf } from './links/crates'
import { emptiedIn, mappedIn } from './links/csharp-emptied'
import { exportedNames, isShared } from './links/nuxt'
import { folderOf, foldersAbove } from './links/paths'
import { foldersAdded } from './links/python-folders'
import type { Located, Module } from './values'
import { Scope } from './values'

const definitions: Partial<Record<LanguageId, RegExp>> = {
  // Names of scripts are looked up in their files; here only classes that make routers are indexed.
  javascript: /\bclass\s+((?:Http|Api|Web)?Router)\b/g,
  java: /\b(?:class|interface|enum|record)\s+(\w+)/g,
  csharp:
    /\b(?:class|interface|enum|record(?:\s+struct)?|struct)\s+(\w+)|\bstatic\s+[\w<>[\],.? ]+\s(\w+)(?:<\w+>)?\s*\(\s*this\b/g,
  php: /\b(?:class|interface|enum|trait|function)\s+(\w+)/g,
  rust: /^[ \t]*impl\b(?:<[^{;]{0,300}?>)?\s+(?:[^{;]{0,300}?\sfor\s+)?(?:\w+::)*(\w+)/gm,
}

/** `impl Api for Server`, `pub trait Api` */
const traitOf =
  /^[ \t]*impl\b(?:<[^{;]{0,300}?>)?\s+(?:\w+::)*(\w+)(?:<[^{;]{0,300}?>)?\s+for\s+(?:\w+::)*(\w+)/gm
const traits = /^[ \t]*(?:pub(?:\([^)]*\))?\s+)?(?:unsafe\s+)?trait\s+(\w+)/gm

/** `Handle(CountCars message)`, `ConsumeAsync(Cars.Sold sold)` */
const handling = /\b(?:Handle|Consume)(?:Async)?\((?:\w+\.)*(\w+) /g
const brackets = /\b(?:class|interface|struct|record)\s+(\w+)(?:<([^<>{]*)>)?/g

/** `declare global { type UserId = … }`, and what stands in a declaration file that neither imports nor exports. */
function globalTypes(path: string, source: string): Iterable<RegExpMatchArray> {
  if (source.includes('declare global')) return source.matchAll(/^[ \t]+(?:export )?type (\w+)/gm)
  const isForAll = path.endsWith('.d.ts') && !/^(?:import|export)\b/m.test(source)
  return isForAll ? source.matchAll(/^(?:declare )?(?:type|interface|enum) (\w+)/gm) : []
}

/** What a type builds on stands between its name and its members. */
const builtOn: Partial<Record<LanguageId, RegExp>> = {
  java: /\b(?:class|record|enum|interface)\s+\w+[^{;]*?\b(?:implements|extends)\s([^{;]+)\{/g,
  csharp: /\b(?:class|record)\s+\w+(?:<[\w, ]+>)?(?:\([^{;]*?\))?\s*:\s*([^{;]+)[{;]/g,
  php: /\bclass\s+\w+[^{;]*?\b(?:implements|extends)\s([^{;]+)\{/g,
  // In Go, no type names its interfaces: they are found by its methods.
  go: /^func \((?:\w+ )?\*?\w+(?:\[\w+\])?\) (\w+)\(/gm,
}

/** `foreach ($request->labels ?? [] as $locale => $label)`: what stands there has a key for each language. */
const byLanguage = /(\w+)['"]?\]?(?:\s*\?\?\s*\[\])?\)?\s+as\s+\$\w*(?:locale|lang)\w*\s*=>/gi

/** `name="roles[{{ $column->title }}]"` in a page: what is sent there has names of its own, but not `ids[{{ $car->id }}]`. */
const byName = /\bname=["'](?:\w+\[)?(?!ids\b)(\w+)\]?\[\{\{([^}]*)\}/g
const isCounted = /\$(?:i|k|n|key|idx|index|loop)\b/

/** Some programs keep changed parts of a framework beside their own: these still do what is known of them. */
const isOfFramework = /^namespace (?:Illuminate|Symfony)\\/m

/** The files of a project. Each is read when something in it is asked for. */
export class Program {
  readonly #modules = new Map<string, Module | undefined>()
  readonly #files: Set<string>
  #folders: ReadonlyMap<string, readonly string[]> | undefined
  #above: ReadonlySet<string> | undefined
  /** Which files define a name, in languages that import by name and not by file. */
  readonly #defined = new Map<string, string[]>()
  /** Which files of Rust define functions of a name. */
  readonly #functions = new Map<string, Set<string>>()
  readonly #traits = new Map<string, Set<string>>()
  readonly #brackets = new Map<string, Set<number>>()
  readonly #definers = new Map<LanguageId, Map<string, readonly Module[]>>()
  readonly #macroHomes = new Map<string, Map<string, MacroHome | undefined>>()
  readonly #macros = new RustMacros((name, from) => this.macro(name, from))
  readonly #open = new Map<string, Opened>()
  /** How many letters these have together. */
  #lettersOpen = 0
  /** Files that tools read, by their names: `package.json`, `go.mod`. */
  readonly settings = new Map<string, string>()
  /** Where modules are also looked for, as files of Python say: each with the path that it names. */
  readonly lookedIn: { file: string; place: string }[] = []
  /** The names of what the program of PHP keeps by language. */
  readonly namedByLanguage = new Set<string>()
  /** What its pages send by names of their own. */
  readonly keyedInPages = new Set<string>()
  /** Members of C# that it leaves empty when it makes something: `CarDto.Owner`. */
  readonly emptied = new Set<string>()
  /** Members that a mapper fills, and what it fills them with: `Car.Owner.Name`. */
  readonly mapped = new Map<string, string>()
  /** Files that could not be read as source code, and why. */
  readonly unread = new Map<string, string>()

  /** @param folder the name of the project's own folder */
  constructor(
    readonly paths: string[],
    private readonly read: (path: string) => string | undefined,
    readonly folder = '',
    /** Files of other kinds, such as pages. */
    readonly others: readonly string[] = [],
  ) {
    this.#files = new Set(paths)
  }

  /** The files directly in a folder. */
  filesIn(folder: string): readonly string[] {
    this.#folders ??= groupBy(this.paths, folderOf)
    return this.#folders.get(folder) ?? []
  }

  /** Whether any file stands in it or below it. */
  isFolder(path: string): boolean {
    this.#above ??= new Set(this.paths.flatMap((one) => [...foldersAbove(one)]))
    return this.#above.has(path)
  }

  /** Adds a file that was not listed. A loop that is running over `paths` comes to it, too. */
  add(path: string): void {
    this.#files.add(path)
    this.paths.push(path)
  }

  has(path: string): boolean {
    return this.#files.has(path)
  }

  /** Notes which names a text defines, without reading it as a whole. */
  index(path: string, source: string): void {
    const language = languageOf(path)?.id
    if (!language || (language === 'php' && isOfFramework.test(source.slice(0, 2000)))) return
    for (const [, name, other] of source.matchAll(definitions[language] ?? /(?!)/g))
      this.#note(`${language} ${name ?? other}`, path)
    for (const [, name = ''] of language === 'javascript' ? globalTypes(path, source) : [])
      this.#note(`javascript global ${name}`, path)
    for (const [, name] of language === 'javascript' && isShared(path) ? source.matchAll(exportedNames) : [])
      this.#note(`javascript shared ${name}`, path)
    // Functions outside of any class can be called from all files.
    if (language === 'php') {
      for (const [, name] of source.matchAll(/^[ \t]*function\s+(\w+)/gm)) this.#note(`php ${name}()`, path)
      for (const [, name = ''] of source.matchAll(byLanguage)) this.namedByLanguage.add(name)
      if (path.endsWith('.blade.php'))
        for (const [, name = '', key = ''] of source.matchAll(byName))
          if (!isCounted.test(key)) this.keyedInPages.add(name)
    }
    if (language === 'python')
      for (const place of foldersAdded(source)) this.lookedIn.push({ file: path, place })
    if (language === 'rust') {
      for (const [, name] of source.matchAll(/\bmacro_rules!\s*(\w+)/g)) this.#note(`rust ${name}!`, path)
      for (const [, name] of source.matchAll(traits)) this.#note(`rust trait ${name}`, path)
      for (const [, name = ''] of source.matchAll(/\bfn\s+(?:r#)?(\w+)/g))
        this.#functions.set(name, (this.#functions.get(name) ?? new Set()).add(path))
      for (const [, trait = '', type = ''] of source.matchAll(traitOf))
        this.#traits.set(type, (this.#traits.get(type) ?? new Set()).add(trait))
    }
    if (language === 'csharp') {
      for (const name of isTestFile(path) ? [] : emptiedIn(source)) this.emptied.add(name)
      for (const [name, from] of mappedIn(source)) this.mapped.set(name, from)
      for (const name of extensionMethods(source)) this.#note(`csharp ${name}`, path)
      for (const [, name] of source.matchAll(handling)) this.#note(`csharp handles ${name}`, path)
      for (const [, name = '', given] of source.matchAll(brackets)) {
        const known = this.#brackets.get(name) ?? new Set()
        this.#brackets.set(name, known.add(given ? given.split(',').length : 0))
      }
    }
    for (const [, bases = ''] of builtOn[language] ? source.matchAll(builtOn[language]) : []) {
      for (const [name] of bases.matchAll(/\w+/g)) this.#note(`${language} < ${name}`, path)
    }
  }

  /** Whether types of C# have this name that differ only in what stands in their brackets. */
  isShared(name: string): boolean {
    return (this.#brackets.get(name)?.size ?? 0) > 1
  }

  /** What a type calls itself, where another one may have its name: `Result<T>`, beside a `Result`. */
  selfOf({ name, parameters }: TypeCode): Type {
    return named(name, this.isShared(name) ? parameters.map((one) => named(one)) : [])
  }

  #note(key: string, path: string): void {
    const paths = this.#defined.get(key)
    if (!paths) this.#defined.set(key, [path])
    else if (paths.at(-1) !== path) paths.push(path)
  }

  /** Where a macro is defined; of several of its name, the nearest is meant. */
  macro(name: string, from: string): MacroHome | undefined {
    const known = this.#macroHomes.get(from) ?? new Map<string, MacroHome | undefined>()
    this.#macroHomes.set(from, known)
    if (!known.has(name)) known.set(name, this.#macroHome(name, from))
    return known.get(name)
  }

  #macroHome(name: string, from: string): MacroHome | undefined {
    const near = (path: string) => [...path].findIndex((letter, at) => letter !== from[at]) >>> 0
    const [path] = (this.#defined.get(`rust ${name}!`) ?? []).toSorted(
      (one, other) => near(other) - near(one),
    )
    if (path === undefined) return undefined
    const [crate, own] = [path, from].map((one) => crateOf(this.settings, one))
    const sourceOf = () => this.source(path)
    return {
      path,
      crate: crate === own ? 'crate' : (crate ?? 'crate'),
      get source() {
        return sourceOf()
      },
    }
  }

  /** The files that may define a name. */
  defining(language: LanguageId, name: string): readonly Module[] {
    // Asked millions of times: to put a key together for each would take longer than to find it.
    const definers = this.#definers.get(language) ?? new Map<string, readonly Module[]>()
    const known = definers.get(name)
    if (known) return known
    const found = (this.#defined.get(`${language} ${name}`) ?? []).flatMap((path) => this.module(path) ?? [])
    this.#definers.set(language, definers.set(name, found))
    return found
  }

  /** Those of Rust, below a folder, that also define a function: to read all that say something of `T` would take long. */
  definingBoth(name: string, method: string, folder = ''): readonly Module[] {
    const paths = this.#functions.get(method)
    if (!paths) return []
    return (this.#defined.get(`rust ${name}`) ?? []).flatMap((path) =>
      path.startsWith(folder) && paths.has(path) ? (this.module(path) ?? []) : [],
    )
  }

  /** The traits of Rust that types of this name have. */
  traitsOf(type: string): Iterable<string> {
    return this.#traits.get(type) ?? []
  }

  /** The files with types that may build on one of this name. */
  building(language: LanguageId, name: string): readonly Module[] {
    return this.defining(language, `< ${name}`)
  }

  /** The files with methods that may handle messages of this name, which a mediator finds by what they take. */
  handling(language: LanguageId, name: string): readonly Module[] {
    return this.defining(language, `handles ${name}`)
  }

  module(path: string): Module | undefined {
    if (this.#modules.has(path)) return this.#modules.get(path)
    let module: Module | undefined
    try {
      const source = this.#files.has(path) ? this.read(path) : undefined
      const code = source === undefined ? undefined : readCode(path, source, this.#macros)
      module = code && moduleOf(path, code.language, code)
    } catch (error) {
      this.unread.set(path, errorText(error))
    }
    this.#modules.set(path, module)
    return module
  }

  source(path: string): string {
    return this.#opened(path).text
  }

  /** The lines of a file. */
  excerpt(path: string, line: number, lastLine: number): string {
    const one = this.#opened(path)
    if (line === 1 && lastLine === Number.POSITIVE_INFINITY) return one.text
    one.lines ??= linesIn(one.text)
    const { text, lines } = one
    const [first, end] = [Math.max(0, line - 1), Math.min(lastLine, lines.length)]
    return first < end ? text.slice(lines[first], end < lines.length ? lines[end]! - 1 : undefined) : ''
  }

  /** A handler, its guards and the file that mounts them are read by turns: the files used last stay open. */
  #opened(path: string): Opened {
    const known = this.#open.get(path)
    if (known) this.#open.delete(path)
    const one = known ?? { text: this.read(path) ?? '' }
    this.#open.set(path, one)
    if (!known) this.#lettersOpen += one.text.length
    for (const [oldest, { text }] of this.#open) {
      if (this.#lettersOpen <= mostOpen || oldest === path) break
      this.#open.delete(oldest)
      this.#lettersOpen -= text.length
    }
    return one
  }
}

/** A file, and where its lines begin once somebody has asked for some. */
interface Opened {
  readonly text: string
  lines?: readonly number[]
}

function linesIn(text: string): number[] {
  const lines = [0]
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) lines.push(at + 1)
  return lines
}

/** The most letters of files that are kept open: all of most projects, since many questions go through every file. */
const mostOpen = 128_000_000

/** Functions and types are there before anything runs. */
function define(module: Module): void {
  for (const one of module.code.body) {
    if (one.is === 'function') {
      const { code } = one
      if (code.receiver && module.language !== 'python') {
        module.methods.set(`${code.receiver.type}.${code.name}`, code)
      } else module.scope.names.set(code.name, { is: 'function', code, scope: module.scope })
    } else if (one.is === 'type') {
      const { code } = one
      const known = module.language === 'csharp' ? module.types.get(code.name)?.code : undefined
      // Parts of one class may stand in the same file, too.
      if (known?.sort === 'class' && known.parameters.length === code.parameters.length) {
        join(known, code)
        continue
      }
      const type = { is: 'type' as const, code, module, statics: new Map() }
      module.types.set(code.name, type)
      if (module.language === 'csharp') module.generic.set(`${code.name}\`${code.parameters.length}`, type)
      // Go converts values by the names of types.
      const isValue = code.sort !== 'interface' && (code.sort !== 'alias' || module.language === 'go')
      if (isValue) module.scope.names.set(code.name, type)
    }
  }
  for (const { code } of [...module.types.values()]) defineInner(module, code)
}

function join(first: TypeCode, { bases, fields, methods, inner, marks }: TypeCode): void {
  first.bases.push(...bases)
  first.fields.push(...fields)
  first.methods.push(...methods)
  first.inner.push(...inner)
  first.marks.push(...marks)
}

/** The type that a nested type is defined in. */
export const typeAround = new WeakMap<TypeCode, Located<'type'>>()

/** Nested types can be named without the outer type by code in the same file. */
function defineInner(module: Module, outer: TypeCode): void {
  const around: Located<'type'> = { is: 'type', code: outer, module, statics: new Map() }
  for (const code of outer.inner) {
    typeAround.set(code, around)
    const type = { is: 'type' as const, code, module, statics: new Map() }
    if (!module.types.has(code.name)) module.types.set(code.name, type)
    const isValue = module.language !== 'javascript' && !module.scope.names.has(code.name)
    if (isValue) module.scope.names.set(code.name, type)
    defineInner(module, code)
  }
}

export function moduleOf(path: string, language: LanguageId, code: SourceCode, parent?: Module): Module {
  const module: Module = {
    path,
    language,
    code,
    scope: undefined!,
    types: new Map(),
    generic: new Map(),
    methods: new Map(),
    state: 'fresh',
    later: new Map(),
    inner: new Map(),
    ...(parent && { parent }),
  }
  module.scope = new Scope(module)
  define(module)
  for (const { name, code: inner } of code.modules ?? []) {
    module.inner.set(name, moduleOf(path, language, inner, module))
  }
  return module
}
