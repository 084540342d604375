import type { Expression, Field, FunctionCode, Mark, Statement, Type, TypeCode } from '../code'
import type { Syntax } from '../syntax'

/** What all readers of languages do alike. */

/** Where it stands in its file. */
export const placeOf = (node: Syntax) => ({ line: node.line, lastLine: node.lastLine })

export const emptyType = (node: Syntax, sort: TypeCode['sort'], name: string): TypeCode => ({
  sort,
  name,
  parameters: [],
  bases: [],
  fields: [],
  methods: [],
  inner: [],
  marks: [],
  ...placeOf(node),
})

export const emptyFunction = (node: Syntax, name: string): FunctionCode => ({
  name,
  parameters: [],
  body: [],
  marks: [],
  ...placeOf(node),
})

export const nameOnly = (node: Syntax, name: string): Mark => ({ name, args: [], line: node.line })

const escapes: Record<string, string> = { n: '\n', t: '\t', r: '\r', b: '\b', f: '\f', v: '\v', '0': '\0' }

/** What a text between quotes stands for. */
export const unescaped = (text: string): string =>
  text.includes('\\')
    ? text.replace(
        /\\(?:u\{([\da-f]+)\}|u([\da-f]{4})|x([\da-f]{2})|\r?\n|([\s\S]))/gi,
        (_, long, four, two, one) => {
          const code = Number.parseInt(long ?? four ?? two ?? '', 16)
          if (code <= 0x10ffff) return String.fromCodePoint(code)
          return one === undefined ? '' : (escapes[one] ?? one)
        },
      )
    : text

export const numberOf = (text: string): Expression => {
  const value = Number(text.replace(/_/g, '').replace(/(?<=^[\d.]+)(?:[a-z]\w*)$/i, ''))
  return Number.isNaN(value) ? { is: 'other', parts: [], gives: 'number' } : { is: 'constant', value }
}

/** `a + b`: texts that are put together, or something computed. */
export function binary(operator: string, left: Expression, right: Expression): Expression {
  if (/^(?:\|\||&&|\?\?|\?:|or|and)$/.test(operator)) {
    return /^(?:&&|and)$/.test(operator)
      ? { is: 'choice', of: [right, left], holds: 'all' }
      : { is: 'choice', of: [left, right], holds: 'any' }
  }
  // Types of Python are joined like that.
  if (operator === '|') return { is: 'choice', of: [left, right] }
  if (operator === '+' || operator === '.') return { is: 'joined', parts: [left, right] }
  if (/^[!=]==?$/.test(operator))
    return { is: 'same', left, right, ...(operator.startsWith('!') && { not: true }) }
  const gives = /^(?:[=!<>]=*|in|is|not in|is not|instanceof)$/.test(operator) ? 'boolean' : 'number'
  return {
    is: 'other',
    parts: [left, right],
    gives,
    ...(/^[<>]=?$/.test(operator) && { compares: operator }),
  }
}

/** What `path += '/users'` puts there. */
export const added = (operator: string | undefined, left: Expression, right: Expression): Expression =>
  operator === '+='
    ? { is: 'joined', parts: [left, right] }
    : // `options.access ??= 'members'`
      /^(?:\?\?|\|\|)=$/.test(operator ?? '')
      ? { is: 'choice', of: [left, right], holds: 'any' }
      : right

/** Whether what a `switch` looks at is one of these. */
export const isOneOf = (left: Expression, values: readonly Expression[]): Expression => ({
  is: 'choice',
  of: values.map((right) => ({ is: 'same', left, right })),
  holds: 'any',
})

/** `constructor(private name: string)`: what an object is made with is put into it. */
export const taken = ({ name }: Field): Statement => ({
  is: 'set',
  to: { is: 'member', of: { is: 'name', name: 'this' }, name },
  value: { is: 'name', name },
})

/** What may be passed over. */
export const maybe = (body: Statement[]): Statement => ({ is: 'block', body, maybe: true })

interface Clause {
  /** What the error is called there. */
  name: string
  types: Type[]
  body: Statement[]
}

/** What may fail, and the clauses that catch that. */
export function tried(body: Statement[], clauses: readonly Clause[]): Statement[] {
  if (clauses.length === 0) return body
  return [
    { is: 'block', body },
    ...clauses.map(({ name, types, body }): Statement => {
      const [only, another] = types
      const error: Statement[] = name && only && !another ? [{ is: 'let', to: name, type: only }] : []
      return { is: 'block', body: [...error, ...body], maybe: true, catches: name, errors: types }
    }),
  ]
}

/** What stands in `finally` also runs before each `return`. */
export function withLast(body: Statement[], last: Statement[]): Statement[] {
  if (last.length === 0) return body
  return body.flatMap((one): Statement[] => {
    if (one.is === 'return') return [...last, one]
    if (one.is === 'block' || one.is === 'each') return [{ ...one, body: withLast(one.body, last) }]
    if (one.is !== 'ways') return [one]
    return [{ ...one, ways: one.ways.map((way) => ({ ...way, body: withLast(way.body, last) })) }]
  })
}

/** `if`, and what else there is. */
export const branches = (when: Expression, body: Statement[], rest: Statement[] | undefined): Statement => ({
  is: 'ways',
  ways: [{ when, body }, ...(rest ? [{ body: rest }] : [])],
})

/** The sentences of a comment that documents what follows it. */
export function docText(comment: string): string | undefined {
  const lines = comment
    .replace(/^\s*(?:\/\*\*?|"""|''')|(?:\*\/|"""|''')\s*$/g, '')
    .split('\n')
    .map((line) => line.replace(/^\s*(?:\*(?!\/)|\/\/[/!]?)? ?/, '').trimEnd())
  const tag = lines.findIndex((line) => /^\s*@\w/.test(line))
  const text = (tag < 0 ? lines : lines.slice(0, tag)).join('\n').trim()
  return (
    text
      .replace(/<\/?summary>/g, '')
      // `{@code GET /users} : all users`
      .replace(/\{@\w+\s+([^{}]*)\}/g, '$1')
      .replace(/^(?:GET|POST|PUT|PATCH|DELETE)\s+\S*\s*:\s*/, '')
      .trim() || undefined
  )
}

/** The comments that stand right before each of these nodes, or behind one in the same line. */
export function docsOf(nodes: readonly Syntax[], isDoc: (text: string) => boolean): Map<Syntax, string> {
  const docs = new Map<Syntax, string>()
  let text = ''
  let end = -1
  for (const [at, node] of nodes.entries()) {
    if (node.type.includes('comment')) {
      const [before, after] = [nodes[at - 1], nodes[at + 1]]
      if (before && isBehind(node, before) && after?.line !== node.line) {
        const doc = !docs.has(before) && isDoc(node.text) ? docText(node.text) : undefined
        if (doc) docs.set(before, doc)
        continue
      }
      const near = node.line <= end + 1
      text = isDoc(node.text) ? (near && text ? `${text}\n${node.text}` : node.text) : ''
      end = node.lastLine
      continue
    }
    const doc = text && node.line <= end + 1 ? docText(text) : undefined
    if (doc) docs.set(node, doc)
    // Attributes and decorators may stand between a comment and what it documents.
    if (/^(?:attribute_item|decorator)$/.test(node.type)) end = node.lastLine
    else text = ''
  }
  return docs
}

/** `Name string // as people see it`, but not `} // end of list` */
const isBehind = (comment: Syntax, before: Syntax): boolean =>
  !before.type.includes('comment') && before.line === comment.line
