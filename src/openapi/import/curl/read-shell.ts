import { base64 } from '../../../base/base64'
import { hasBraces, inBraces } from '../../../base/names-in-braces'
import { withoutPrompts } from './as-typed'

/** One command as the shell would run it. Variables stand as {{name}}. */
export interface ShellCommand {
  words: string[]
  /** The comment lines right above it. */
  comment: string
  /** What a here-document or here-string feeds it. */
  input?: string
}

export interface ShellScript {
  commands: ShellCommand[]
  /** What the script itself sets. */
  variables: Map<string, string>
}

/** Commands copied for the Windows prompt escape with a caret, or quotes in JSON with another quote. */
const fromWindows = (text: string): boolean => /\^[ \t]*\r?\n|\^"|"[[{]\s*""/.test(text)

export function readShell(text: string): ShellScript {
  const source = withoutPrompts(text.replaceAll('\r\n', '\n'))
  return new ShellReader(fromWindows(text) ? withoutCarets(source) : source, fromWindows(text)).read()
}

/** "^x" is x, unless it stands in plain quotes; an escaped quote opens none. */
function withoutCarets(text: string): string {
  // Older copies escape inside of plain quotes as well.
  const isEverywhere = text.includes('^\\^"')
  let quoted = false
  return text.replace(/\^\n\n|\^([\s\S])|"/g, (all, escaped?: string) => {
    if (all === '"') quoted = !quoted
    // A line break inside of a text takes two.
    if (all === '^\n\n') return '\n'
    return escaped === undefined || (quoted && !isEverywhere && escaped !== '\n')
      ? all
      : escaped === '\n'
        ? ' '
        : escaped
  })
}

/** What nobody knows here stands as a variable: of its command only the words that say what it does, and no key. */
function unknownOutput({ words = [] }: Partial<ShellCommand> = {}): string {
  const end = words.findIndex((word) => !/^[a-z][\w.-]*$/i.test(word))
  const said = words.slice(0, end < 0 ? undefined : end).slice(0, 3)
  return inBraces(said.join('-') || 'command')
}

class ShellReader {
  readonly #text: string
  readonly #windows: boolean
  #at = 0
  #words: string[] = []
  #comment: string[] = []
  /** Here-documents whose text begins with the next line. */
  #heredocs: { command: ShellCommand; delimiter: string; isLiteral: boolean }[] = []
  #isRedirected = false
  readonly #unknown = new Set<string>()
  #input: string | undefined
  readonly #script: ShellScript = { commands: [], variables: new Map() }

  constructor(text: string, windows: boolean) {
    this.#text = text
    this.#windows = windows
  }

  read(): ShellScript {
    while (this.#at < this.#text.length) this.#step()
    this.#endCommand()
    return this.#script
  }

  /** Takes what begins here, if it does. The pattern must be sticky. */
  #take(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = this.#at
    const match = pattern.exec(this.#text)
    if (match) this.#at = pattern.lastIndex
    return match
  }

  #step(): void {
    // Copied text has blanks behind the sign that the command goes on, and blanks that no keyboard types.
    if (this.#take(/[\\`][^\S\n]*\n|[^\S\n]+/y)) return
    // It may also have lost that sign: no command begins like an option, or with the address that it still lacks.
    if (this.#words.length > 0 && this.#heredocs.length === 0) {
      if (this.#take(/\n(?=[ \t]*--?[a-z])/iy)) return
      const lacksAddress = !this.#words.some((word) => word.includes('://'))
      if (lacksAddress && this.#take(/\n\s*(?=["']?https?:\/\/)/iy)) return
    }
    if (this.#take(/\n/y)) {
      this.#endCommand()
      this.#readHeredocs()
      // A comment belongs to what follows without a gap.
      if (this.#take(/[ \t]*(?=\n)/y)) this.#comment = []
      return
    }
    const comment = this.#take(/#+[ \t]?(.*)/y)
    if (comment) {
      if (this.#words.length === 0) this.#comment.push(comment[1]!.trim())
      return
    }
    if (!this.#windows && this.#take(/<<<[ \t]*/y)) {
      this.#input = `${this.#readWord()}\n`
      return
    }
    const heredoc = this.#windows ? null : this.#take(/<<-?[ \t]*(['"\\]?)([\w.-]+)['"]?/y)
    if (heredoc) {
      const [, quote, delimiter] = heredoc
      const command = { words: this.#words, comment: '' }
      this.#heredocs.push({ command, delimiter: delimiter!, isLiteral: quote !== '' })
      return
    }
    if (this.#take(/\d?>&\d/y)) return
    if (this.#take(/[&\d]?>>?|<(?![\w -]+>)/y)) {
      this.#isRedirected = true
      return
    }
    const end = this.#take(/&&|\|\|?|;|&/y)
    if (end) {
      const words = this.#words
      this.#endCommand()
      if (end[0] === '|') this.#pipe(words)
      return
    }
    const word = this.#readWord()
    if (this.#isRedirected) this.#isRedirected = false
    else this.#words.push(word)
  }

  #readWord(): string {
    // Word processors and web pages bend the quotes.
    const bent = this.#take(/[“”„]([^“”]*)[“”]|[‘’‚]([\s\S]*?)[‘’](?=\s|$)/y)
    let word = bent ? (bent[1] ?? bent[2]!.replace(/[“”]/g, '"')) : ''
    while (this.#at < this.#text.length) {
      const piece = (this.#windows ? undefined : this.#readShellPiece()) ?? this.#readReference()
      if (piece !== undefined) word += piece
      else if (this.#take(/"/y)) word += this.#readQuoted()
      else if (!this.#take(/[\\`]\n/y)) {
        // A URL without quotes keeps its query, though a shell would cut it off.
        const plain = this.#take(/[^\s"'\\$%;&|`]+|[;&](?![&\s]|$)|[^\s;&|]/y)
        if (!plain) break
        word += plain[0]
      }
    }
    return word
  }

  /** What the Windows prompt takes literally. */
  #readShellPiece(): string | undefined {
    const ansi = this.#take(/\$'((?:[^'\\]|\\[\s\S])*)'/y)
    if (ansi) return unescapeAnsi(ansi[1]!)
    const quoted = this.#take(/'([^']*)'?/y)?.[1]
    // PowerShell takes another round of escapes away.
    if (quoted !== undefined) return /^\s*[[{]\s*\\"/.test(quoted) ? quoted.replaceAll('\\"', '"') : quoted
    return this.#take(/\\([^\n])/y)?.[1]
  }

  #readQuoted(): string {
    let text = ''
    while (this.#at < this.#text.length && !this.#take(this.#windows ? /"(?!")/y : /"/y)) {
      const escaped = this.#take(this.#windows ? /\\(["\\])|"(")/y : /\\(["\\$`\n])|`(")/y)
      if (escaped) text += (escaped[1] ?? escaped[2]!).replace('\n', '')
      else text += this.#readReference() ?? this.#take(/[^"\\$%`]+|[\s\S]/y)![0]
    }
    return text
  }

  /** A variable, or the output of another command, which nobody knows here. */
  #readReference(): string | undefined {
    if (this.#windows) {
      // "%C3%A9" is a letter in a URL.
      const percent = this.#take(/%((?![\da-f]{2})[a-z_]\w*)%/iy)
      return percent ? `{{${percent[1]}}}` : undefined
    }
    const variable = this.#take(/\$(?:env:)?([A-Za-z_]\w*)|\$\{([A-Za-z_]\w*)(?::?[-=]([^}]*))?\}/y)
    if (variable) {
      const [, plain, braced, fallback] = variable
      const { variables } = this.#script
      const found = plain ?? braced!
      if (fallback !== undefined && !variables.has(found)) variables.set(found, fallback)
      return `{{${found}}}`
    }
    const command = this.#readInnerCommand()
    if (command === undefined) return undefined
    const inner = new ShellReader(command, false).read()
    this.#script.commands.push(...inner.commands)
    const last = inner.commands.at(-1)
    const printed = printedBy(last)
    if (printed !== undefined) return printed.trimEnd()
    const output = unknownOutput(last)
    this.#unknown.add(output)
    return output
  }

  /** "$(date)" or, as people wrote it before, "`date`". PowerShell has the backtick before single signs. */
  #readInnerCommand(): string | undefined {
    const old = this.#take(/`([a-z]{2}[^`\n]*)`/y)
    if (old) return old[1]!
    if (!this.#take(/\$\(/y)) return undefined
    const start = this.#at
    for (let depth = 1; depth > 0 && this.#at < this.#text.length; this.#at++) {
      if (this.#text[this.#at] === '(') depth++
      if (this.#text[this.#at] === ')') depth--
    }
    return this.#text.slice(start, this.#at - 1)
  }

  /** "NAME=value" before a command, or after "export", sets a variable. */
  #endCommand(): void {
    const words = this.#words
    const input = this.#input
    this.#words = []
    this.#isRedirected = false
    this.#input = undefined
    if (words.length === 0) return
    while (words.length > 0 && (/^(?:export|set)$/i.test(words[0]!) || isAssignment(words[0]!))) {
      const word = words.shift()!
      if (!isAssignment(word)) continue
      const end = word.indexOf('=')
      const isKnown = ![...this.#unknown].some((output) => word.includes(output))
      if (isKnown) this.#script.variables.set(word.slice(0, end), word.slice(end + 1))
    }
    if (words.length === 0) return
    const command: ShellCommand = {
      words,
      comment: this.#comment.join(' '),
      ...(input !== undefined && { input }),
    }
    this.#comment = []
    this.#script.commands.push(command)
    for (const heredoc of this.#heredocs) if (heredoc.command.words === words) heredoc.command = command
  }

  /** What a command prints feeds the next one. */
  #pipe(words: readonly string[]): void {
    const heredoc = this.#heredocs.find(({ command }) => command.words === words)
    if (heredoc) heredoc.command = { words: this.#words, comment: '' }
    else {
      const last = this.#script.commands.at(-1)
      this.#input = printedBy(last) ?? unknownOutput(last)
    }
  }

  #readHeredocs(): void {
    for (const { command, delimiter, isLiteral } of this.#heredocs.splice(0)) {
      const lines: string[] = []
      while (this.#at < this.#text.length) {
        const line = this.#take(/[^\n]*/y)![0]
        this.#take(/\n/y)
        if (line.trim() === delimiter) break
        lines.push(line)
      }
      const text = lines.map((line) => `${line}\n`).join('')
      command.input = isLiteral ? text : text.replace(/\$\{?([A-Za-z_]\w*)\}?/g, '{{$1}}')
    }
  }
}

function printedBy({ words = [], input }: Partial<ShellCommand> = {}): string | undefined {
  const [name, ...given] = words
  if (name === 'cat' && given.length === 0) return input
  // "user:password" on its way into a header.
  if (
    name === 'base64' &&
    input !== undefined &&
    given.every((word) => /^(?:-w)?\d*$/.test(word)) &&
    !hasBraces(input)
  )
    return base64(new TextEncoder().encode(input))
  if (name === 'printf') {
    const [format = '', ...values] = given
    return unescapeAnsi(format.replace(/%s/g, () => values.shift() ?? ''))
  }
  if (name !== 'echo') return undefined
  const options = given.findIndex((word) => !/^-[neE]+$/.test(word))
  const flags = given.slice(0, options).join('')
  const text = given.slice(options).join(' ')
  return (flags.includes('e') ? unescapeAnsi(text) : text) + (flags.includes('n') ? '' : '\n')
}

const isAssignment = (word: string): boolean => /^[A-Za-z_]\w*=/.test(word)

const escapes: Record<string, string> = {
  n: '\n',
  t: '\t',
  r: '\r',
  a: '\x07',
  b: '\b',
  f: '\f',
  v: '\v',
  0: '\0',
}

const unescapeAnsi = (text: string): string =>
  text.replace(
    /\\(?:u([\da-fA-F]{1,4})|x([\da-fA-F]{1,2})|([\s\S]))/g,
    (_, unit?: string, byte?: string, single?: string) =>
      single === undefined
        ? String.fromCharCode(Number.parseInt(unit ?? byte!, 16))
        : (escapes[single] ?? single),
  )
