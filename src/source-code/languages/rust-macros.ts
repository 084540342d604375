import { type Lines, parse, type Syntax } from '../syntax'

// `macro_rules!` says by example what code a macro stands for: that code is read in its place.

interface Token {
  text: string
  line: number
  /** Something stands between it and the one before. */
  isApart: boolean
  /** What is between brackets, the first of which is the text. */
  inside?: Token[]
}

type Part =
  | { is: 'token'; token: Token }
  | { is: 'group'; token: Token; parts: Part[] }
  /** Only patterns say the kind. */
  | { is: 'name'; name: string; kind: string }
  | { is: 'repeat'; parts: Part[]; between?: string; times: string }

interface Rule {
  takes: Part[]
  gives: Part[]
}

/** What a name of the pattern has found: code, or that of each round. */
type Found = Token[] | { rounds: Found[] }
type Names = Map<string, Found>

const closing: Record<string, string> = { '(': ')', '[': ']', '{': '}' }
const spaces = /(?:\s|\/\/[^\n]*|\/\*(?:[^*]|\*(?!\/))*\*\/)*/y
const tokenForms =
  /b?r(#*)"[\s\S]*?"\1|b?"(?:[^"\\]|\\[\s\S])*"|b?'(?:[^'\\\n]|\\[^\n][^'\n]{0,10})'|'\w+|(?:r#)?[\p{L}_][\p{L}\p{N}_]*|\d\w*(?:\.\d\w*)?|=>|->|::|\.\.[.=]?|&&|\|\||[=!<>+*/-]=|[^\s]/uy

/** Code up to its end, or to that of the brackets in which it begins. */
function tokensOf(source: string, from = 0, line = 1): Token[] {
  const all: Token[] = []
  const open: Token[] = []
  let at = from
  const take = (pattern: RegExp) => {
    pattern.lastIndex = at
    const text = pattern.exec(source)?.[0] ?? ''
    at += text.length
    return text
  }
  while (at < source.length) {
    const space = take(spaces)
    line += linesIn(space)
    const text = take(tokenForms)
    const around = open.at(-1)
    if (!text || (!around && /^[)\]}]$/.test(text))) break
    if (around && text === closing[around.text]) {
      open.pop()
      continue
    }
    const token: Token = { text, line, isApart: space !== '', ...(closing[text] && { inside: [] }) }
    ;(around?.inside ?? all).push(token)
    if (token.inside) open.push(token)
    line += linesIn(text)
  }
  return all
}

const linesIn = (text: string) => (text.includes('\n') ? text.split('\n').length - 1 : 0)

/** `$name:kind`, `$( … ),*`, and all that stands for itself. */
function partsOf(tokens: readonly Token[], isPattern: boolean): Part[] {
  const parts: Part[] = []
  for (let at = 0; at < tokens.length; at++) {
    const token = tokens[at]!
    const next = token.text === '$' ? tokens[at + 1] : undefined
    if (next?.inside) {
      const isBare = /^[*+?]$/.test(tokens[at + 2]?.text ?? '')
      const between = isBare ? undefined : tokens[at + 2]?.text
      at += isBare ? 2 : 3
      const times = tokens[at]?.text ?? '*'
      parts.push({
        is: 'repeat',
        parts: partsOf(next.inside, isPattern),
        times,
        ...(between && { between }),
      })
    } else if (next) {
      parts.push({ is: 'name', name: next.text, kind: isPattern ? (tokens[at + 3]?.text ?? '') : '' })
      at += isPattern ? 3 : 1
    } else if (token.inside) parts.push({ is: 'group', token, parts: partsOf(token.inside, isPattern) })
    else parts.push({ is: 'token', token })
  }
  return parts
}

const isWord = (one: Token | undefined) => /^(?:r#)?[\p{L}_]/u.test(one?.text ?? '')

/** Where code of a kind ends that begins here; undefined when there is none. */
function endOf(kind: string, tokens: readonly Token[], from: number): number | undefined {
  const one = tokens[from]
  if (kind === 'vis') {
    if (one?.text !== 'pub') return from
    return tokens[from + 1]?.text === '(' ? from + 2 : from + 1
  }
  if (!one) return undefined
  switch (kind) {
    case 'tt':
      return from + 1
    case 'ident':
      return isWord(one) ? from + 1 : undefined
    case 'lifetime':
      return one.text.startsWith("'") ? from + 1 : undefined
    case 'literal': {
      const at = one.text === '-' ? from + 1 : from
      return /^(?:\d|b?r?#*["']|true$|false$)/.test(tokens[at]?.text ?? '') ? at + 1 : undefined
    }
    case 'block':
      return one.text === '{' ? from + 1 : undefined
  }
  // Of the rest we only need to know what may follow it.
  const stop = stops[kind] ?? /^(?:=>|,|;)$/
  let depth = 0
  let at = from
  for (; at < tokens.length; at++) {
    const { text } = tokens[at]!
    const isType = kind !== 'expr' || depth > 0 || tokens[at - 1]?.text === '::'
    if (text === '<' && isType) depth++
    else if (text === '>' && depth > 0) depth--
    else if (depth === 0 && stop.test(text) && !(at === from && text === '[')) break
    else if (kind === 'item' && text === '{') return at + 1
  }
  if (kind === 'item' && tokens[at]?.text === ';') at++
  return at > from ? at : undefined
}

const afterType = /^(?:\{|\[|=>|,|=|\||:|;|>|as|where)$/
const stops: Record<string, RegExp> = {
  ty: afterType,
  path: afterType,
  pat: /^(?:=>|,|=|if|in)$/,
  pat_param: /^(?:=>|,|=|\||if|in)$/,
  item: /^;$/,
}

/** Notes what the names of a pattern stand for, and answers where it ends. */
function matched(
  parts: readonly Part[],
  tokens: readonly Token[],
  from: number,
  found: Names,
): number | undefined {
  let at = from
  for (const part of parts) {
    const one = tokens[at]
    if (part.is === 'token') {
      if (one?.text !== part.token.text) return undefined
      at++
    } else if (part.is === 'group') {
      if (!one?.inside || one.text !== part.token.text) return undefined
      if (matched(part.parts, one.inside, 0, found) !== one.inside.length) return undefined
      at++
    } else if (part.is === 'name') {
      const end = endOf(part.kind, tokens, at)
      if (end === undefined) return undefined
      found.set(part.name, tokens.slice(at, end))
      at = end
    } else {
      const rounds: Names[] = []
      for (;;) {
        const isLater = rounds.length > 0 && part.between !== undefined
        if (isLater && tokens[at]?.text !== part.between) break
        const names: Names = new Map()
        const start = isLater ? at + 1 : at
        const end = start < tokens.length ? matched(part.parts, tokens, start, names) : undefined
        if (end === undefined || end === start) break
        rounds.push(names)
        at = end
        if (part.times === '?') break
      }
      if (part.times === '+' && rounds.length === 0) return undefined
      for (const name of namesIn(part.parts)) {
        found.set(name, { rounds: rounds.map((names) => names.get(name) ?? []) })
      }
    }
  }
  return at
}

const namesIn = (parts: readonly Part[]): string[] =>
  parts.flatMap((part) => (part.is === 'name' ? part.name : part.is === 'token' ? [] : namesIn(part.parts)))

/** More than this in one file is no code that anybody wrote. */
const mostTokens = 200_000

/** The code that a macro stands for, at the line that uses it. */
function filled(parts: readonly Part[], names: Names, line: number, left: { tokens: number }): Token[] {
  return parts.flatMap((part): Token[] => {
    if (left.tokens-- <= 0) return []
    if (part.is === 'token') return [{ ...part.token, line }]
    if (part.is === 'group') return [{ ...part.token, line, inside: filled(part.parts, names, line, left) }]
    if (part.is === 'name') {
      const found = names.get(part.name)
      if (found && !('rounds' in found)) return found
      const own = { text: part.name, line, isApart: true }
      return part.name === 'crate' ? [own] : [{ ...own, text: '$' }, own]
    }
    const own = namesIn(part.parts).flatMap((name) => {
      const found = names.get(name)
      return found && 'rounds' in found ? [[name, found.rounds] as const] : []
    })
    const times = Math.max(0, ...own.map(([, rounds]) => rounds.length))
    return Array.from({ length: times }, (_, at) => {
      const inner = own.flatMap(([name, rounds]) => (rounds[at] ? [[name, rounds[at]] as const] : []))
      const round = filled(part.parts, new Map([...names, ...inner]), line, left)
      const between = part.between && at > 0 ? [{ text: part.between, line, isApart: false }] : []
      return [...between, ...round]
    }).flat()
  })
}

/** Code as a text, with the lines on which its parts stood. */
function written(tokens: readonly Token[], before = '', after = ''): [string, Lines] {
  let text = before
  // To ask the whole text how it ends would put it together each time.
  let last = before
  const lines: [number, number][] = []
  const add = (word: string) => {
    text += word
    last = word || last
  }
  const write = (all: readonly Token[]) => {
    for (const { text: word, line, isApart, inside } of all) {
      if (isApart || (/\w$/.test(last) && /^\w/.test(word))) add(' ')
      if (lines.at(-1)?.[1] !== line) lines.push([text.length, line])
      add(word)
      if (!inside) continue
      write(inside)
      add(closing[word]!)
    }
  }
  write(tokens)
  return [text + after, lines]
}

const words = (name: string) => name.match(/[A-Z]+(?![a-z])|[A-Z]?[a-z\d]+/g) ?? []
const writings: Record<string, (name: string) => string> = {
  lower: (name) => name.toLowerCase(),
  upper: (name) => name.toUpperCase(),
  snake: (name) => words(name).join('_').toLowerCase(),
  camel: (name) =>
    words(name).reduce((all, one) => all + one[0]!.toUpperCase() + one.slice(1).toLowerCase(), ''),
}

/** `[<get_ $name:lower>]` is one name in code that the macro `paste!` gets. */
const pasted = (tokens: readonly Token[]): Token[] =>
  tokens.map((one) => {
    const { inside } = one
    if (one.text !== '[' || inside?.[0]?.text !== '<' || inside.at(-1)?.text !== '>')
      return inside ? { ...one, inside: pasted(inside) } : one
    const parts: string[] = []
    inside.slice(1, -1).forEach(({ text }, at, all) => {
      if (all[at - 1]?.text === ':') parts.push((writings[text] ?? String)(parts.pop() ?? ''))
      else if (text !== ':') parts.push(text.replace(/^"|"$/g, ''))
    })
    return { text: parts.join(''), line: one.line, isApart: one.isApart }
  })

/** Macros may use each other, and themselves for the rest of what they take. */
const deepest = 60

/** The file that defines a macro, and what its crate is called where the macro is used. */
export interface MacroHome {
  readonly path: string
  readonly source: string
  readonly crate: string
}

/** The macros that a program defines. */
export class RustMacros {
  readonly #rules = new Map<string, readonly Rule[]>()
  #left = { tokens: mostTokens }

  /** @param home where the macro of this name is defined that another file means */
  constructor(private readonly home: (name: string, from: string) => MacroHome | undefined) {}

  /** A file, with the code that its macros stand for in their places. */
  expanded(root: Syntax, path: string): Syntax {
    this.#left = { tokens: mostTokens }
    return this.#within(root, path, 0)
  }

  #within(node: Syntax, path: string, depth: number): Syntax {
    const children = node.children.flatMap((one) => this.#parts(one, node.type, path, depth))
    const isSame =
      children.length === node.children.length && children.every((one, at) => one === node.children[at])
    return isSame ? node : node.with({ children })
  }

  /** A node, or all that the macro gives that it calls. */
  #parts(node: Syntax, around: string, path: string, depth: number): readonly Syntax[] {
    const isList = /^(?:source_file|declaration_list|block)$/.test(around)
    const call = isList && node.type === 'expression_statement' ? node.children[0] : node
    const made = call?.type === 'macro_invocation' && depth < deepest ? this.#made(call, path) : undefined
    const parts = made && (isList ? readList(made, around !== 'block') : readOne(made, node.field))
    if (!parts) return [this.#within(node, path, depth)]
    return parts.flatMap((one) => this.#parts(one, around, path, depth + 1))
  }

  /** The code that a macro stands for where it is used; undefined when the program does not define it, or not so. */
  #made(call: Syntax, path: string): Token[] | undefined {
    const tree = call.first('token_tree')
    const name = call.get('macro')?.text.split('::').at(-1) ?? ''
    if (!tree) return undefined
    if (/^(?:paste::)?paste$|^paste::item$/.test(call.get('macro')?.text ?? ''))
      return pasted(tokensOf(tree.text, 1, tree.line))
    const made = this.#filled(name, () => tokensOf(tree.text, 1, tree.line), call.line, path)
    if (made || !/\w!\s*[([{]/.test(tree.text)) return made
    // `concat!("/v1", path!(users))`: what a package's macro is handed may be another one's.
    return this.#opened(tokensOf(call.text, 0, call.line), path)
  }

  /** Code with what the macros in it stand for; undefined when none of them is the program's. */
  #opened(tokens: readonly Token[], path: string, depth = 0): Token[] | undefined {
    let isNew = false
    const all: Token[] = []
    for (let at = 0; at < tokens.length; at++) {
      const one = tokens[at]!
      const given = tokens[at + 1]?.text === '!' ? tokens[at + 2]?.inside : undefined
      const made = given && depth < deepest ? this.#filled(one.text, () => given, one.line, path) : undefined
      const inside = made ? undefined : one.inside && this.#opened(one.inside, path, depth)
      isNew ||= Boolean(made ?? inside)
      if (made) at += 2
      all.push(
        ...(made ? (this.#opened(made, path, depth + 1) ?? made) : [inside ? { ...one, inside } : one]),
      )
    }
    return isNew ? all : undefined
  }

  #filled(name: string, tokens: () => readonly Token[], line: number, path: string): Token[] | undefined {
    const home = this.#left.tokens > 0 ? this.home(name, path) : undefined
    if (!home) return undefined
    const given = tokens()
    // One that takes its arguments bit by bit goes through the rest of them each time.
    this.#left.tokens -= given.length
    for (const { takes, gives } of this.#rulesOf(name, home)) {
      const names: Names = new Map([['crate', [{ text: home.crate, line, isApart: true }]]])
      if (matched(takes, given, 0, names) === given.length) return filled(gives, names, line, this.#left)
    }
    return undefined
  }

  #rulesOf(name: string, home: MacroHome): readonly Rule[] {
    const key = `${home.path} ${name}`
    const known = this.#rules.get(key)
    if (known) return known
    const source = home.source
    const start = new RegExp(`\\bmacro_rules!\\s*${name}\\s*[({[]`).exec(source)
    const tokens = start ? tokensOf(source, start.index + start[0].length) : []
    const rules: Rule[] = []
    // `(…) => {…};`
    for (let at = 0; tokens[at]?.inside && tokens[at + 2]?.inside; at += 4) {
      rules.push({
        takes: partsOf(tokens[at]!.inside!, true),
        gives: partsOf(tokens[at + 2]!.inside!, false),
      })
    }
    this.#rules.set(key, rules)
    return rules
  }
}

const asBody = (tokens: readonly Token[]) =>
  parse('rust', ...written(tokens, 'fn a() {', '}')).children[0]?.get('body')

const readList = (tokens: readonly Token[], isItems: boolean): readonly Syntax[] =>
  (isItems ? parse('rust', ...written(tokens)) : asBody(tokens))?.children ?? []

/** Undefined where the macro gives no expression. */
function readOne(tokens: readonly Token[], field: string | null): readonly Syntax[] | undefined {
  const body = asBody(tokens)
  if (!body) return undefined
  const [only, another] = body.children
  const one = only && !another && only.type !== 'expression_statement' ? only : body
  return [one.with({ field })]
}
