/** Design tokens: `color` for a glyph or text, `soft` for the chip behind it. */
export interface MarkColors {
  /**
   * Both hold `var(...)` references, so they work as CSS values and follow the theme, but can't be
   * parsed as colours in script.
   */
  color: string
  soft: string
}

/**
 * What a name without an entry gets, so callers needn't handle a missing result.
 */
const neutral: MarkColors = { color: 'var(--color-text-secondary)', soft: 'var(--color-surface-subtle)' }

/**
 * Keys are matched exactly as written here: `grpc` finds its colours, `GRPC` falls back to
 * neutral.
 */
const protocols: Record<string, MarkColors> = {
  a2a: { color: 'var(--color-teal)', soft: 'var(--color-teal-soft)' },
  http: { color: 'var(--color-info)', soft: 'var(--color-info-soft)' },
  sse: { color: 'var(--color-teal)', soft: 'var(--color-teal-soft)' },
  websocket: { color: 'var(--color-warning)', soft: 'var(--color-warning-soft)' },
  graphql: { color: 'var(--color-graphql)', soft: 'var(--color-graphql-soft)' },
  grpc: { color: 'var(--color-accent-blue)', soft: 'var(--color-info-soft)' },
  mcp: { color: 'var(--color-secret)', soft: 'var(--color-accent-bg-soft)' },
}

/**
 * Keys have to be lower case, since the lookup lowers the name first.
 */
const methods: Record<string, MarkColors> = {
  get: { color: 'var(--color-success)', soft: 'var(--color-success-soft)' },
  post: { color: 'var(--color-info)', soft: 'var(--color-info-soft)' },
  put: { color: 'var(--color-warning)', soft: 'var(--color-warning-soft)' },
  patch: { color: 'var(--color-dynamic)', soft: 'var(--color-accent-bg-soft)' },
  delete: { color: 'var(--color-danger)', soft: 'var(--color-danger-soft)' },
}

/**
 * `hasOwn` keeps inherited names out: a plain index with `constructor` would return a function
 * from `Object.prototype` instead of colours.
 */
const colorsIn = (table: Record<string, MarkColors>, name: string): MarkColors =>
  Object.hasOwn(table, name) ? table[name]! : neutral

export const protocolColors = (protocol: string): MarkColors => colorsIn(protocols, protocol)
/**
 * `GET` and `get` give the same colours; `OPTIONS` has no entry and comes out neutral.
 */
export const methodColors = (method: string): MarkColors => colorsIn(methods, method.toLowerCase())
