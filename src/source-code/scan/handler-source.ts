import { isSecretFile } from '../../openapi/secrets/secret-file'
import type { FunctionCode, TypeCode } from '../code'
import { codeOf } from '../frameworks/handler-code'
import type { Route } from '../frameworks/routes'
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
/** `func (h *Handler) list()` has the whole program at hand. */
const receiver = /^func \([^)\n]*\)/gm
/** `User`, `models.User`, `$this->users->find` */
const names = /[A-Za-z_][\w$]*(?:(?:\??\.|::|->|\\)[A-Za-z_][\w$]*)*/g
/** `const bookSchema = z.object({ … })` */
const definition = /^(?:(?:export )?(?:const|let|var) (\w+)|(\w+)(?::[^=\n]+)? = )/gm
/** `const app = express()` */
const saysNothing = /= (?:new )?\w+\(\);?$/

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
        if (this.#has(part) || isSecretFile(part.module.path)) return false
        if (this.#parts.length > 0 && text.length > this.left) return false
        this.left -= text.length
        this.#parts.push(part)
        return true
      })
  }

  #has({ module, line, lastLine }: Part): boolean {
    return this.#parts.some(
      (one) => one.module === module && (line === one.line || (line > one.line && lastLine <= one.lastLine)),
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
    const { module, line } = route
    const handler = codeOf(route)
    const added = this.#statement(module, line)
    if (!handler) return [added]
    const { code, scope } = handler
    if (scope.module === module && line <= code.line && code.lastLine <= added.lastLine) return [added]
    return [this.#part(scope.module, firstLine(code), code.lastLine), added]
  }

  /** The class that the handler belongs to: what holds for all of its methods may stand there. */
  #around(route: Route): Part[] {
    const handler = codeOf(route)
    const types = [...(handler?.scope.module.types.values() ?? [])]
    return types
      .filter(({ code }) => code.methods.includes(handler!.code))
      .map((type) => this.#outline(type, true))
  }

  #namedIn({ module, text }: Part, functions: ReadonlyMap<string, Part[]>): Part[] {
    const said = text.replace(comment, '').replace(receiver, '').replace(quoted, unlessClass)
    const words = [...new Set(said.match(names))]
    return [
      ...words.flatMap((word) =>
        onceIn(this.#meant, `${module.path} ${word}`, () => this.#find(module, word)),
      ),
      ...words.flatMap((word) => functions.get(/[\w$]*$/.exec(word)![0]) ?? []),
    ]
  }

  /** The type or value that a name stands for; `User.id` stands for the type as well. */
  #find(module: Module, word: string): readonly Part[] {
    const parts = word.split(/\??\.|::|->|\\/)
    const value = this.#value(module, parts[0]!)
    if (value) return [value]
    for (let end = parts.length; end > 0; end--) {
      if (!/^[A-Z]/.test(parts[end - 1]!)) continue
      const type = this.tracer.meanings.find(module, parts.slice(0, end).join('.'))
      if (type?.is !== 'type') continue
      const outer = typeAround.get(type.code)
      const whole = outer && this.#type(outer)
      if (whole && whole.text.length <= longestAround) return [whole]
      return [this.#type(type), ...this.#kindsOf(type).map((one) => this.#type(one))]
    }
    return []
  }

  /** `interface Trace {}` says nothing of what is sent: the types that build on it do. */
  #kindsOf({ code, module: { language } }: Located<'type'>): Located<'type'>[] {
    const isData = code.methods.every(({ name }) => isRead.test(name))
    if (!isData || !(code.sort === 'interface' || code.abstract)) return []
    const kinds = this.tracer.program
      .building(language, code.name)
      .flatMap(({ types }) => [...types.values()])
      .filter((type) => type.code.bases.some((base) => base.is === 'named' && base.name === code.name))
    return kinds.length > mostKinds ? [] : kinds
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
      if (saysNothing.test(text)) continue
      for (const [, constant, name = constant] of text.matchAll(definition)) found.set(name!, at + 1)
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
    return { ...whole, lastLine: whole.line, text: lines.filter((one) => one !== undefined).join('\n') }
  }

  /** What begins in a line, until all of its brackets are closed. */
  #statement(module: Module, line: number): Part {
    const lines = this.tracer.program.excerpt(module.path, line, line + mostLines).split('\n')
    return this.#part(module, line, line + statementLength(lines) - 1)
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
