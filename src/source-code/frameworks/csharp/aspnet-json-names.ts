import type { Tracing } from '../../program/natives'

// How a program spells the names of properties in JSON, by the classes that it gives its serializers for that.

/** `''` keeps the names of the code; without any, they begin with a small letter. */
export type Spelling = { as?: string; lowersNamed?: true } | 'unread'

const usual: Spelling = {}
const asWritten: Spelling = { as: '' }

const words: readonly [RegExp, Spelling][] = [
  [/^CamelCasePropertyNamesContractResolver$/, { lowersNamed: true }],
  [/snake/i, { as: 'snake_case' }],
  [/kebab/i, { as: 'kebab-case' }],
  [/camel/i, usual],
  [/^(?:null$|Default(?:NamingStrategy|ContractResolver)$|Pascal)/, asWritten],
]

/** `SnakeCaseLower`, `CamelCasePropertyNamesContractResolver`, or a class of the program's own that builds on such a one. */
function spelledBy(tracer: Tracing, name: string, depth = 0): Spelling {
  const known = words.find(([word]) => word.test(name))?.[1]
  if (known) return known
  const [module] = tracer.program.defining('csharp', name)
  const code = module?.types.get(name)?.code
  if (!code || depth > 3) return 'unread'
  const source = tracer.program.excerpt(module.path, code.line, code.lastLine)
  const [, strategy] = /\bNamingStrategy\s*=\s*new\s+(\w+)/.exec(source) ?? []
  const [base] = code.bases.flatMap((one) => (one.is === 'named' ? one.name : []))
  const above = strategy ?? base
  return above ? spelledBy(tracer, above, depth + 1) : 'unread'
}

const policy = /\bPropertyNamingPolicy\s*=\s*(?:JsonNamingPolicy\.|new\s+)?(null\b|[A-Z]\w*)/
const resolver =
  /\bContractResolver\s*=\s*new\s+(?:\w+\.)*(\w+)\s*(?:\(\s*\))?\s*(?:\{\s*NamingStrategy\s*=\s*(?:new\s+)?(\w+))?/
/** `resolver.NamingStrategy = null` */
const strategy = /\.NamingStrategy\s*=\s*(?:new\s+)?(null\b|[A-Z]\w*)/

/** What code that sets up a serializer says of it. */
export function spellingIn(tracer: Tracing, source: string): Spelling | undefined {
  if (/\bUseMemberCasing\(/.test(source)) return asWritten
  const [, made, within] = resolver.exec(source) ?? []
  const name = strategy.exec(source)?.[1] ?? within ?? made ?? policy.exec(source)?.[1]
  if (name) return spelledBy(tracer, name)
  return /\bSnakeCaseNamingStrategy\b/.test(source) ? { as: 'snake_case' } : undefined
}
