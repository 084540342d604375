import type { FunctionCode, Mark, TypeCode } from '../code'
import type { Program } from '../program/program'
import type { Located, Module } from '../program/values'

/** Lines of a file, and what of them is shown. */
export interface Part {
  module: Module
  line: number
  lastLine: number
  text: string
  /** A type without its methods. */
  isOutline?: true
  /** The name of a function. */
  callable?: string
  isValue?: true
  isType?: true
}

/** Longer types are shown without their methods. */
const longestWhole = 1500

export const quoted = /(["'`])(?:\\.|(?!\1)[^\\\n])*\1/g

/** Cuts functions, types and statements out of files. */
export class Excerpts {
  constructor(private readonly program: Program) {}

  /** A type as it is written, or a long one's outline. */
  type(type: Located<'type'>): Part {
    const { code, module } = type
    const whole = this.part(module, firstLine(code), code.lastLine)
    return whole.text.length > longestWhole ? this.outline(type) : { ...whole, isType: true }
  }

  /** A type without its methods, but with the names of those that read something of it; not so `around` a handler. */
  outline({ code, module }: Located<'type'>, isAround = false): Part {
    const whole = this.part(module, firstLine(code), code.lastLine)
    const lines: (string | undefined)[] = whole.text.split('\n')
    for (const method of methodsIn(code)) {
      const [first, end] = [firstLine(method) - whole.line, method.lastLine - whole.line + 1]
      let from = first
      while (from > 1 && isAside.test(lines[from - 1] ?? '')) from--
      const isShown = !isAround && (isRead.test(method.name) || method.marks.some(isOfData))
      // Serializers of Python compute there what they send.
      if (isShown && module.language === 'python' && end - first < 30) continue
      const named = lines.findIndex((line, at) => at >= first && line?.includes(`${method.name}(`))
      lines.fill(undefined, isShown && named >= 0 ? named + 1 : from, end)
    }
    // The methods may still be shown, each by itself.
    return {
      ...whole,
      isOutline: true,
      isType: true,
      lastLine: whole.line,
      text: lines.filter((one) => one !== undefined).join('\n'),
    }
  }

  /** What begins in a line, until all of its brackets are closed. */
  statement(module: Module, line: number): Part {
    const lines = this.program.excerpt(module.path, line, line + mostLines).split('\n')
    return { ...this.part(module, line, line + statementLength(lines) - 1), isValue: true }
  }

  part(module: Module, line: number, lastLine: number): Part {
    return { module, line, lastLine, text: this.program.excerpt(module.path, line, lastLine) }
  }

  /** A function with its marks. */
  callable(module: Module, code: FunctionCode): Part {
    return { ...this.part(module, firstLine(code), code.lastLine), callable: code.name }
  }
}

const methodsIn = ({ methods, fields, inner }: TypeCode): FunctionCode[] => [
  ...methods,
  ...fields.flatMap(({ value }) => (value?.is === 'function' ? [value.code] : [])),
  ...inner.flatMap(methodsIn),
]

/** What is sent of an object may be what these give. */
export const isRead = /^(?:get|is)[A-Z_]/
/** `@JsonProperty("title") abstract String title();` */
const isOfData = ({ name }: Mark) => /json|column|property/i.test(name)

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
  return lines.length
}
