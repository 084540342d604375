import { onceIn } from '../../base/once-in'
import type { FunctionCode, Mark, Type, TypeCode } from '../code'
import type { Program } from '../program/program'
import type { Located, Module } from '../program/values'
import { isComment, withMarks } from './shown-lines'

/** Lines of a file, and what of them is shown. */
export interface Part {
  module: Module
  line: number
  lastLine: number
  text: string
  is: 'function' | 'type' | 'value'
  /** That of a function or a type. */
  name?: string
  /** A type without its methods. */
  isOutline?: true
  /** That of the handler. */
  isAround?: true
  /** The type that a method stands in. */
  within?: string
}

/** Longer types are shown without their methods. */
const longestWhole = 1500

export const quoted = /(["'`])(?:\\.|(?!\1)[^\\\n])*\1/g

/** Cuts functions, types and statements out of files. */
export class Excerpts {
  /** Many operations use the same types and functions. */
  readonly #cut = new Map<TypeCode | FunctionCode, Part>()

  readonly #around = new Map<TypeCode, Part>()

  constructor(private readonly program: Program) {}

  /** A type as it is written, or a long one's outline. */
  type(type: Located<'type'>): Part {
    const { code, module } = type
    return onceIn(this.#cut, code, () => {
      const whole = this.#lines(module, firstLine(code), code.lastLine)
      // Of a service, no method says what is sent of it.
      if (whole.text.length > longestWhole) return this.outline(type, isActing.test(code.name))
      return { ...whole, is: 'type', name: code.name }
    })
  }

  /** The class of a handler, without its methods. */
  around(type: Located<'type'>): Part {
    return onceIn(this.#around, type.code, () => this.outline(type, true))
  }

  /** A type without its methods, but with the names of those that read something of it; not so `around` a handler. */
  outline({ code, module }: Located<'type'>, isAround = false): Part {
    const whole = this.#lines(module, firstLine(code), code.lastLine)
    const fields = new Set(code.fields.map(({ name }) => name.toLowerCase()))
    const lines = whole.text.split('\n')
    const dropped = new Set<number>()
    for (const method of methodsIn(code)) {
      const [first, end] = [firstLine(method) - whole.line, method.lastLine - whole.line + 1]
      let from = first
      while (from > 1 && isComment(lines[from - 1]!)) from--
      const isMarked = method.marks.some(isOfData)
      // In Python, a field may be declared, and computed by a method of its name.
      const isKnown =
        module.language !== 'python' && fields.has(method.name.replace(isRead, '').toLowerCase())
      const isRest = isRead.test(method.name) && !isKnown
      const isShown = !isAround && (isMarked || isRest)
      // Without a type that says it, only its code tells what it gives: serializers of Python compute there what they send.
      if (isShown && !saysAll(method.returns) && end - first < 60) continue
      const named = lines.findIndex((line, at) => at >= first && line.includes(`${method.name}(`))
      for (let at = isShown && named >= 0 ? named + 1 : from; at < end; at++) dropped.add(at)
    }
    // Of comments, only what tools read says something surely: `@var int`.
    const isSaid = (line: string) =>
      !isForPeople.test(line) && (!isComment(line) || /@(?!return|param|throws|see|inherit)/i.test(line))
    const at = (number: number) => number - whole.line
    // The methods may still be shown, each by itself.
    return {
      ...whole,
      is: 'type',
      name: code.name,
      isOutline: true,
      ...(isAround && { isAround: true }),
      lastLine: whole.line,
      text: withMarks(
        lines,
        whole.line,
        (number) => !dropped.has(at(number)) && isSaid(lines[at(number)]!),
        (number) => !dropped.has(at(number)) || !lines[at(number)]!.trim(),
      ),
    }
  }

  /** What begins in a line, until all of its brackets are closed. */
  statement(module: Module, line: number): Part {
    const lines = this.program.excerpt(module.path, line, line + mostLines).split('\n')
    return { ...this.#lines(module, line, line + statementLength(lines) - 1), is: 'value' }
  }

  /** The statement of the first line that says so. */
  saying(module: Module, isSaid: (line: string, number: number) => boolean): Part | undefined {
    const lines = this.program.excerpt(module.path, 1, Number.POSITIVE_INFINITY).split('\n')
    const at = lines.findIndex((line, before) => isSaid(line, before + 1))
    return at < 0 ? undefined : this.statement(module, at + 1)
  }

  /** A function with its marks. */
  callable(module: Module, code: FunctionCode): Part {
    return onceIn(this.#cut, code, () => {
      const [holder] = holding(code, module)
      // Frameworks may have given it marks that stand elsewhere.
      const own = holder?.code.methods.find(({ line }) => line === code.line) ?? code
      const start = module.language === 'javascript' ? this.#beginning(module, code.line) : firstLine(own)
      const first = this.#told(module, start) ?? start
      return {
        ...this.#lines(module, Math.min(first, firstLine(own)), code.lastLine),
        is: 'function',
        name: code.name,
        ...(holder && { within: holder.code.name }),
      }
    })
  }

  /** All of a class that answers by itself. */
  whole({ code, module }: Located<'type'>): Part {
    const { name, lastLine } = code
    return { ...this.#lines(module, firstLine(code), lastLine), is: 'function', name, within: name }
  }

  /** `export const list: Handler<Query, Cars> = (request) => …` may begin some lines above, with what it takes and gives. */
  #beginning({ path }: Module, line: number): number {
    const first = Math.max(1, line - mostAbove)
    const above = this.program.excerpt(path, first, line).split('\n')
    let at = above.length - 1
    while (at > 0 && (/^\s*[>)}\]]/.test(above[at]!) || /[^=]=\s*$/.test(above[at - 1]!))) {
      const depth = above[at]!.search(/\S/)
      at--
      while (at > 0 && above[at]!.search(/\S/) > depth) at--
    }
    return first + at
  }

  /** Where a comment above a function begins to tell what that gives: `@return array{id: int, name: string}` */
  #told({ path }: Module, line: number): number | undefined {
    const first = Math.max(1, line - mostAbove)
    const above = this.program.excerpt(path, first, line - 1).split('\n')
    if (line === 1 || !/\*\/\s*$/.test(above.at(-1)!)) return undefined
    const at = above.findLastIndex((one) => /@returns?\s.*[<{[]/.test(one))
    return at > above.findLastIndex((one) => one.includes('/*')) ? first + at : undefined
  }

  #lines(module: Module, line: number, lastLine: number): Omit<Part, 'is'> {
    return { module, line, lastLine, text: this.program.excerpt(module.path, line, lastLine) }
  }
}

/** What such a type has does something: it is called, not sent. */
export const isActing =
  /(?:service|repository|controller|handler|manager|client|provider|factory|state|context|dao|registry|database|db|connection|driver|resolver)(?:impl)?$/i

/** The types that a method stands in. */
export const holding = ({ line }: FunctionCode, { types }: Module): Located<'type'>[] =>
  [...types.values()].filter(({ code }) => code.methods.some((method) => method.line === line))

const methodsIn = ({ methods, fields, inner }: TypeCode): FunctionCode[] => [
  ...methods,
  ...fields.flatMap(({ value }) => (value?.is === 'function' ? [value.code] : [])),
  ...inner.flatMap(methodsIn),
]

/** What is sent of an object may be what these give. */
export const isRead = /^(?:get|is)(?:_|(?=[A-Z]))/
/** `-> dict` says as little as nothing. */
const saysAll = (type: Type | undefined) =>
  type !== undefined &&
  !/^(?:map|unknown)$/.test(type.is) &&
  !(type.is === 'named' && /^(?:Any|array|dict|list|mixed|object|tuple)$/i.test(type.name))

/** `@JsonProperty("title") abstract String title();` */
const isOfData = ({ name }: Mark) => /json|column|property/i.test(name)

const firstLine = ({ line, marks }: FunctionCode | TypeCode) =>
  Math.min(line, ...marks.map((mark) => mark.line))

/** `description: 'The price',` in a mark of a field, `help_text="The price",` */
const isForPeople = /^\s*(?:description:|help_text=|verbose_name=)\s*(?:_\()?(["'`]).*\1\)?,?\s*$/

const mostLines = 300
/** What a function takes and gives is not written in more lines than these. */
const mostAbove = 30
const goesOn = /[=,|&+([{.<]\s*$/
/** `path('orders/', list_orders),`, `order: (order) => { … },` */
const endsMember = /[)}\]],\s*$/
const isMore = /^\s*[.|&?>]/

/** How many lines it takes until all brackets that open in them are closed. */
export function statementLength(lines: readonly string[]): number {
  let depth = 0
  // `.route('/orders', get(list))` is one of a chain.
  const isLink = /^\s*\./.test(lines[0] ?? '')
  for (const [at, line] of lines.entries()) {
    if (line.trim() && isComment(line) && !/^\s*#/.test(line)) continue
    const words = line.replace(quoted, '')
    // What a line opens and closes itself, as `{},` between types, ends nothing.
    const isInside = at === 0 || depth > 0
    for (const sign of words) {
      if (/[([{]/.test(sign)) depth++
      else if (/[)\]}]/.test(sign)) depth--
    }
    const isOver =
      isLink ||
      (isInside && endsMember.test(words)) ||
      (!goesOn.test(words) && !isMore.test(lines[at + 1] ?? ''))
    if (depth <= 0 && isOver) return at + 1
  }
  return lines.length
}
