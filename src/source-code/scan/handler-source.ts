import { isSecretFile } from '../../openapi/secrets/secret-file'
import type { FunctionCode, Type, TypeCode } from '../code'
import { codeOf } from '../frameworks/handler-code'
import type { Route } from '../frameworks/routes'
import type { LanguageId } from '../languages/languages'
import type { Contract } from '../program/contract'
import { onceIn } from '../program/names'
import type { Tracing } from '../program/natives'
import { once } from '../program/once'
import { typeAround } from '../program/program'
import type { Located, Module } from '../program/values'

/** Lines of a file, and what of them is shown. */
interface Part {
  module: Module
  line: number
  lastLine: number
  text: string
  /** A type without its methods. */
  isOutline?: true
  isMethod?: true
  isValue?: true
}

/** Longer parts come after the others that are as near. */
const longestAtOnce = 3000
/** Of more types that build on one, none is shown. */
const mostKinds = 6
/** Longer types don't stand for those that are defined inside them. */
const longestAround = 4000
/** Longer types are shown without their methods. */
const longestWhole = 1500

const quoted = /(["'`])(?:\\.|(?!\1)[^\\\n])*\1/g
const comment = /^[ \t]*(?:\/\/|#(?!\[)|\*|\/\*).*$/gm
/** In PHP, classes are also named in quotes. */
const unlessClass = (text: string) => (text.includes('\\') ? text.slice(1, -1) : "''")
/** These have half of the program at hand: `func (h *Handler) list()`, `List([FromServices] Connection connection)` */
const holders = /^func \([^)\n]*\)|\[FromServices\]\s*[\w.]+/gm
/** `User`, `models.User`, `$this->users->find(` */
const names = /[A-Za-z_][\w$]*(?:(?:\??\.|::|->|\\)[A-Za-z_][\w$]*)*\(?/g
/** `const bookSchema = z.object({ … })` */
const definition = /^(?:(?:export )?(?:const|let|var) (\w+)|(\w+)(?::[^=\n]+)? = )/gm
/** Of these every file has some, and they say nothing of an operation. */
const usual = /^(?:app|log|logger|router)$/

/** As many parts as there is room for, each once. */
class ShownParts {
  readonly #parts: Part[] = []

  constructor(private left: number) {}

  /** Answers those that were not shown yet. The very first one always is. */
  add(parts: readonly Part[]): Part[] {
    const isLong = ({ text }: Part) => text.length > longestAtOnce
    return parts
      .toSorted((one, other) => Number(isLong(one)) - Number(isLong(other)))
      .filter((part) => {
        const { text } = part
        if (!text.trim() || this.#has(part) || isSecretFile(part.module.path)) return false
        if (this.#parts.length > 0 && text.length > this.left) return false
        this.left -= text.length
        this.#parts.push(part)
        return true
      })
  }

  #has({ module, line, lastLine, isValue }: Part): boolean {
    return this.#parts.some(
      (one) =>
        one.module === module &&
        (line === one.line ||
          (line > one.line && lastLine <= one.lastLine) ||
          // Of a function that makes functions, what it makes is enough.
          (isValue && line < one.line && lastLine >= one.lastLine)),
    )
  }

  get text(): string {
    return this.#parts
      .map(({ module, line, text }, at) => (at === 0 ? text : `--- ${module.path}:${line} ---\n${text}`))
      .join('\n\n')
  }
}

/** Finds the code that tells what operations take and answer. */
class HandlerSources {
  /** What a name means in a file. */
  readonly #meant = new Map<string, readonly Part[]>()
  /** The lines in which the values of a file are defined. */
  readonly #defined = new Map<Module, ReadonlyMap<string, number>>()

  constructor(private readonly tracer: Tracing) {}

  /**
   * The handler, and below it the types, values and functions that it names, then what those name, each after a line with
   * its place. What runs before the handler comes last.
   *
   * @param helpers what the program calls on the way to the answer
   * @param room the most characters
   */
  of(route: Route, helpers: Contract['helpers'], room: number): string {
    const functions = this.#byName(helpers)
    const shown = new ShownParts(room)
    let around = this.#around(route)
    for (const first of [this.#start(route), [...functions.values()].flat()]) {
      let added = shown.add(first)
      while (added.length > 0) {
        const named = added.flatMap((part) => this.#namedIn(part, functions))
        added = shown.add([...named, ...around])
        around = []
      }
    }
    return shown.text
  }

  #byName(helpers: Contract['helpers']): ReadonlyMap<string, Part[]> {
    const found = new Map<string, Part[]>()
    for (const [code, module] of helpers) {
      const part = this.#part(module, code.line, code.lastLine)
      // What a mark makes has no code of its own.
      if (/[({]/.test(part.text)) onceIn(found, code.name, () => []).push(part)
    }
    return found
  }

  /** The handler, and what adds its route. */
  #start(route: Route): Part[] {
    const { module } = route
    const handler = codeOf(route)
    const added = this.#exportedAs(route) ?? this.#statement(module, route.line)
    if (!handler || this.#exportedAs(route)) return [added]
    const { code, scope } = handler
    const isWithin = scope.module === module && added.line <= code.line && code.lastLine <= added.lastLine
    return isWithin ? [added] : [this.#partOf(handler), added, ...this.#written(handler)]
  }

  /** `export const GET = wrapped(async (request) => …)` */
  #exportedAs({ module, method }: Route): Part | undefined {
    return this.#value(module, method)
  }

  /** What wraps the handler, and the class that it belongs to: what holds for all of its methods may stand there. */
  #around(route: Route): Part[] {
    const handler = codeOf(route)
    if (!handler) return []
    if (this.#exportedAs(route)) return [this.#partOf(handler)]
    return this.#holding(handler.code, handler.scope.module).map((type) => this.#outline(type, true))
  }

  #partOf({ code, scope: { module } }: Located<'function'>): Part {
    return this.#part(module, firstLine(code), code.lastLine)
  }

  /** The methods that do what an interface only declares. */
  #written({ code, scope: { module } }: Located<'function'>): Part[] {
    const declaring = this.#holding(code, module).find((type) => type.code.sort === 'interface')
    if (!declaring) return []
    return this.#building(module.language, declaring.code.name).flatMap((type) =>
      this.#methods(
        type.module,
        type.code.methods.filter(({ name }) => name === code.name),
      ),
    )
  }

  #holding(code: FunctionCode, { types }: Module): Located<'type'>[] {
    return [...types.values()].filter((type) => type.code.methods.some(({ line }) => line === code.line))
  }

  #namedIn({ module, text, isOutline }: Part, functions: ReadonlyMap<string, Part[]>): Part[] {
    const said = text.replace(comment, '').replace(holders, '').replace(quoted, unlessClass)
    const words = [...new Set(said.match(names))]
    const meant = words.flatMap((word) =>
      onceIn(this.#meant, `${module.path} ${word}`, () => this.#find(module, word)),
    )
    if (isOutline) return meant.filter((part) => part.module !== module || !part.isMethod)
    return [...meant, ...words.flatMap((word) => functions.get(/[\w$]*(?=\(?$)/.exec(word)![0]) ?? [])]
  }

  /** The type, value or method of the same file that a name stands for; `User.id` stands for the type as well. */
  #find(module: Module, word: string): readonly Part[] {
    const parts = word.replace('(', '').split(/\??\.|::|->|\\/)
    const value = this.#value(module, parts[0]!)
    if (value) return [value]
    for (let end = parts.length; end > 0; end--) {
      if (!/^[A-Z]/.test(parts[end - 1]!)) continue
      const type = this.tracer.meanings.find(module, parts.slice(0, end).join('.'))
      if (type?.is !== 'type') continue
      const outer = typeAround.get(type.code)
      const whole = outer && this.#type(outer)
      if (whole && whole.text.length <= longestAround) return [whole]
      return [this.#type(type), ...this.#kindsOf(type), ...this.#answering(type)]
    }
    const isOwn = parts.length === 1 || (parts.length === 2 && /^(?:this|self|cls|static)$/.test(parts[0]!))
    if (!isOwn || !word.endsWith('(')) return []
    const methods = [...module.types.values()].flatMap(({ code }) => code.methods)
    return this.#methods(
      module,
      methods.filter(({ name }) => name === parts.at(-1)),
    )
  }

  /** `interface Trace {}` says nothing of what is sent: the types that build on it do. */
  #kindsOf({ code, module: { language } }: Located<'type'>): Part[] {
    const isData = code.methods.every(({ name }) => isRead.test(name))
    if (!isData || !(code.sort === 'interface' || code.abstract)) return []
    const kinds = this.#building(language, code.name).filter(({ code: { bases } }) =>
      bases.some((base) => base.is === 'named' && base.name === code.name),
    )
    return kinds.length > mostKinds ? [] : kinds.map((one) => this.#type(one))
  }

  /** `class Quota : IRequest` is answered by `class QuotaHandler : IRequestHandler<Quota>`. */
  #answering({ code, module: { language } }: Located<'type'>): Part[] {
    const takes = ({ parameters }: FunctionCode) =>
      parameters.some(({ type }) => type?.is === 'named' && type.name === code.name)
    const handlers = this.#building(language, code.name).flatMap(({ code: { bases, methods }, module }) =>
      bases.some((base) => base.is === 'named' && base.name === code.name)
        ? []
        : this.#methods(module, methods.filter(takes)),
    )
    return handlers.length > mostKinds ? [] : handlers
  }

  #methods(module: Module, methods: readonly FunctionCode[]): Part[] {
    return methods.map((method) => ({
      ...this.#part(module, firstLine(method), method.lastLine),
      isMethod: true,
    }))
  }

  /** The types that name this one before their members. */
  #building(language: LanguageId, name: string): Located<'type'>[] {
    const modules = this.tracer.program.building(language, name)
    const isNamed = (one: Type): boolean => one.is === 'named' && (one.name === name || one.of.some(isNamed))
    return modules.flatMap(({ types }) => [...types.values()]).filter(({ code }) => code.bases.some(isNamed))
  }

  /** Of scripts and Python: schemas and settings are values there. */
  #value(module: Module, name: string): Part | undefined {
    if (module.language !== 'javascript' && module.language !== 'python') return undefined
    const line = onceIn(this.#defined, module, () => this.#definitions(module)).get(name)
    if (line) return this.#statement(module, line)
    const taken = module.code.imports.find(({ local }) => local === name)
    return taken && this.#exported(module, taken.from, taken.imported)
  }

  #exported(module: Module, from: string, name: string, depth = 0): Part | undefined {
    const other = this.tracer.names.moduleAt(from, module)
    if (!other || depth > 3) return undefined
    const line = onceIn(this.#defined, other, () => this.#definitions(other)).get(name)
    if (line) return this.#statement(other, line)
    for (const { as, from: next } of other.code.exports ?? []) {
      const found = next && (as === '*' || as === name) && this.#exported(other, next, name, depth + 1)
      if (found) return found
    }
    return undefined
  }

  #definitions({ path }: Module): ReadonlyMap<string, number> {
    const found = new Map<string, number>()
    const lines = this.tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY).split('\n')
    for (const [at, text] of lines.entries()) {
      for (const [, constant, name = constant!] of text.matchAll(definition))
        if (!usual.test(name)) found.set(name, at + 1)
    }
    return found
  }

  /** A type as it is written, or a long one's outline. */
  #type(type: Located<'type'>): Part {
    const { code, module } = type
    const whole = this.#part(module, firstLine(code), code.lastLine)
    return whole.text.length > longestWhole ? this.#outline(type) : whole
  }

  /** A type without its methods, but with the names of those that read something of it; not so `around` a handler. */
  #outline({ code, module }: Located<'type'>, isAround = false): Part {
    const whole = this.#part(module, firstLine(code), code.lastLine)
    const lines: (string | undefined)[] = whole.text.split('\n')
    for (const method of methodsIn(code)) {
      const [first, end] = [firstLine(method) - whole.line, method.lastLine - whole.line + 1]
      let from = first
      while (from > 1 && isAside.test(lines[from - 1] ?? '')) from--
      const isShown = !isAround && isRead.test(method.name)
      // Serializers of Python compute there what they send.
      if (isShown && module.language === 'python' && end - first < 30) continue
      const named = lines.findIndex((line, at) => at >= first && line?.includes(`${method.name}(`))
      lines.fill(undefined, isShown && named >= 0 ? named + 1 : from, end)
    }
    // The methods may still be shown, each by itself.
    return {
      ...whole,
      isOutline: true,
      lastLine: whole.line,
      text: lines.filter((one) => one !== undefined).join('\n'),
    }
  }

  /** What begins in a line, until all of its brackets are closed. */
  #statement(module: Module, line: number): Part {
    const lines = this.tracer.program.excerpt(module.path, line, line + mostLines).split('\n')
    return { ...this.#part(module, line, line + statementLength(lines) - 1), isValue: true }
  }

  #part(module: Module, line: number, lastLine: number): Part {
    return { module, line, lastLine, text: this.tracer.program.excerpt(module.path, line, lastLine) }
  }
}

export const handlerSources = once((tracer: Tracing) => new HandlerSources(tracer))

const methodsIn = ({ methods, fields, inner }: TypeCode): FunctionCode[] => [
  ...methods,
  ...fields.flatMap(({ value }) => (value?.is === 'function' ? [value.code] : [])),
  ...inner.flatMap(methodsIn),
]

/** What is sent of an object may be what these give. */
const isRead = /^(?:get|is)[A-Z_]/

const firstLine = ({ line, marks }: FunctionCode | TypeCode) =>
  Math.min(line, ...marks.map((mark) => mark.line))

/** A comment, or nothing. */
const isAside = /^\s*(?:$|\/\/|\/?\*|#(?!\[))/

const mostLines = 300
const goesOn = /[=,|&+([{.]\s*$/
const isMore = /^\s*[.|&?]/

/** How many lines it takes until all brackets that open in them are closed. */
function statementLength(lines: readonly string[]): number {
  let depth = 0
  for (const [at, line] of lines.entries()) {
    const words = line.replace(quoted, '')
    for (const sign of words) {
      if (/[([{]/.test(sign)) depth++
      else if (/[)\]}]/.test(sign)) depth--
    }
    if (depth <= 0 && !goesOn.test(words) && !isMore.test(lines[at + 1] ?? '')) return at + 1
  }
  return 1
}
