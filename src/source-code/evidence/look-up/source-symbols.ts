/*
 * Walks a syntax tree from the top down and lists what it names, each with its kind, its holder,
 * its lines and its head. The walk hands down the nearest named holder, the statement that wraps a
 * definition, and the first line of the marks above it. Kinds are read from the type of a node by
 * patterns, so that one walk serves several languages. A holder comes in the list before what it
 * holds, but an owner that is read from a name or a receiver exists only as a holder.
 */
import type { Syntax } from '../../syntax'

/** Something with a name in a file. */
export interface SourceSymbol {
  name: string
  /** A part belongs to a type or an object, a local one to a function, and a space only holds others. */
  sort: 'type' | 'function' | 'value' | 'part' | 'local' | 'space'
  /**
   * The nearest named thing around it, or the type that its own name or receiver tells.
   */
  within?: SourceSymbol
  /** With the marks and the comment above. */
  line: number
  lastLine: number
  /** What stands before its body: what a function takes and gives, what a type builds on. */
  head: string
  /** The lines inside of it. */
  body?: { line: number; lastLine: number }
}

const hasName =
  /(?:declaration|definition|item|spec|signature|declarator|alias|elem|element|constant|case|variant|module|enum_assignment|promotion_parameter|local_function_statement)$/
const isSpace = /^(?:namespace|file_scoped_namespace|internal_module|module|mod_item)/
const isPart = /member|variant|constant|case|field|property|enum_assignment|const_element/
const isFunction = /function|method|constructor|arrow|lambda|closure|macro/
const isType = /class|interface|enum|record|struct|trait|type|union|delegate/
const isMark = /^(?:decorator|attribute_item|(?:line_|block_)?comment)$/
/** What holds a single definition belongs to it. */
const isAround =
  /^(?:export_statement|decorated_definition|(?:lexical|variable|type|field|const|var|property|ambient)_declaration|expression_statement|local_declaration_statement)$/
/** These are read as a whole: `const ( Open = iota; Closed )` */
const mostTogether = 40
const longestHead = 1000

/** `define('user', { … })`, `Route::bind('package', …)`: what others know by that name. */
const isRegistering =
  /(?:bind|create|define|model|provide|register|schema|set|singleton|strategy|table|use)$/i
const isCall = /call|invocation/

/** What a file gives names to, also within functions. */
export function symbolsOf(root: Syntax): SourceSymbol[] {
  const found: SourceSymbol[] = []
  // `around` gives the last line and `first` the first one: `export const a = 1` below a comment
  // reaches from that comment to the end of the statement.
  const visit = (node: Syntax, within: SourceSymbol | undefined, around: Syntax, first: number): void => {
    const own = symbolAt(node, within, around, first)
    if (own) found.push(own)
    let marked: Syntax | undefined
    let last = 0
    for (const child of node.children) {
      if (isMark.test(child.type)) {
        if (!marked || child.line > last + 1) marked = child
        last = child.lastLine
        continue
      }
      const goesOn = !own && isAround.test(node.type) && isAlone(node, child)
      const above = marked && child.line <= last + 1 ? marked.line : child.line
      // A wrapper without a name passes on its own statement and the earlier first line, else a
      // comment above `export` would be lost.
      visit(child, own ?? within, goesOn ? around : child, goesOn ? Math.min(first, above) : above)
      marked = undefined
    }
  }
  visit(root, undefined, root, root.line)
  return found
}

/**
 * Two definitions in a wrapper of 40 lines both span all of it; from 41 lines on, each keeps its
 * own.
 */
const isAlone = (node: Syntax, child: Syntax): boolean =>
  node.every(child.type).length === 1 || node.lastLine - node.line < mostTogether

function symbolAt(
  node: Syntax,
  holder: SourceSymbol | undefined,
  around: Syntax,
  line: number,
): SourceSymbol | undefined {
  const said = nameOf(node)
  // The last word counts: `exports.list` gives `list`, `'users'` gives `users`. Text with another
  // ending, such as the pattern `{ a, b }`, makes no symbol.
  const name = /[\w-]+(?=['"`]?$)/.exec(said ?? '')?.[0]
  if (!said || !name) return undefined
  const value = node.get('value') ?? node.get('right')
  // For `const f = () => { … }` the body is that of the value, so the head ends before the brace.
  const body = node.get('body') ?? value?.get('body')
  const within = ownerOf(node, said, holder)
  return {
    name,
    sort: isCall.test(node.type) ? 'value' : sortOf(node, value, within),
    ...(within && { within }),
    line,
    lastLine: Math.max(around.lastLine, node.lastLine),
    head: node.text.slice(0, Math.min(longestHead, (body?.start ?? node.end) - node.start)),
    ...(body && { body: linesIn(body) }),
  }
}

/** The name as it is written: `exports.list`, `'users'` */
function nameOf(node: Syntax): string | undefined {
  const { type } = node
  if (type === 'impl_item') return node.get('type')?.text.split('<', 1)[0]
  if (type === 'const_element') return node.children[0]?.text
  if (hasName.test(type)) {
    const name = node.get('name')?.text
    return name && name.length < 100 ? name : undefined
  }
  if (/assignment|short_var_declaration/.test(type)) {
    const left = node.get('left')?.text ?? ''
    // Lists and indexes, such as `a, b` or `a[0]`, name nothing.
    return /^[$\w.>-]{1,100}$/.test(left) ? left : undefined
  }
  if (type === 'let_declaration') return /^\w+$/.exec(node.get('pattern')?.text ?? '')?.[0]
  if (type === 'pair') return node.get('key')?.text.slice(0, 100)
  // `constructor(private readonly orders: OrderService)`
  if (type === 'required_parameter')
    return node.first('accessibility_modifier') ? node.get('pattern')?.text : undefined
  return isCall.test(type) ? registeredBy(node) : undefined
}

function registeredBy(node: Syntax): string | undefined {
  // A name without a second argument registers nothing. The name keeps its quotes here, and must
  // be 2 to 60 word characters or hyphens.
  const given = node.get('arguments')
  if (!given || given.children.length < 2) return undefined
  const first = given.children[0]!.text
  const called = node.text.slice(0, given.start - node.start)
  return /^['"][\w-]{2,60}['"]$/.test(first) && isRegistering.test(called) ? first : undefined
}

/** `func (o *Orders) List()`, `Order.prototype.list = …` */
function ownerOf(node: Syntax, said: string, holder?: SourceSymbol): SourceSymbol | undefined {
  // `(o *Orders)` gives `Orders`, `(s *Stack[T])` gives `Stack`.
  const receiver = /(\w+)(?:\[.*\])?\s*\)$/.exec(node.get('receiver')?.text ?? '')?.[1]
  const owners = said.split(/\.|->/).slice(0, -1)
  // `Order.prototype.list` passes over `prototype` and finds `Order`; `exports.list` finds none,
  // so the holder from the walk stays.
  const owner =
    receiver ?? owners.findLast((one) => !/^(?:module|exports|prototype|methods|statics)$/.test(one))
  if (!owner || /^\$?(?:this|self)$/.test(owner)) return holder
  const { line, lastLine } = node
  // This owner is not looked up: its lines are those of the member, not of the type.
  return { name: owner, sort: 'type', line, lastLine, head: '', ...(holder && { within: holder }) }
}

function sortOf(
  { type }: Syntax,
  value: Syntax | undefined,
  within: SourceSymbol | undefined,
): SourceSymbol['sort'] {
  if (isSpace.test(type) || type === 'impl_item') return 'space'
  if (value && isFunction.test(value.type)) return 'function'
  // Parts are told apart first, since `enum_assignment` would also pass for a type.
  if (!isPart.test(type)) {
    // This has to come before the types, because `constructor` contains `struct`.
    if (isFunction.test(type)) return 'function'
    if (!/declarator|assignment/.test(type) && isType.test(type)) return 'type'
  }
  // Functions and types have returned by now, so a function inside of a function is not a local
  // one.
  if (within?.sort === 'function' || within?.sort === 'local') return 'local'
  return within && within.sort !== 'space' ? 'part' : 'value'
}

function linesIn({ text, line, lastLine }: Syntax): { line: number; lastLine: number } {
  return text.startsWith('{') ? { line: line + 1, lastLine: lastLine - 1 } : { line, lastLine }
}
