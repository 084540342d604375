/** An address as a caller writes it. */
export interface Address {
  /** What stands between slashes; `undefined` for what only the running program knows. */
  parts: (string | undefined)[]
  /**
   * What stands before it: a server, so that nothing is missing; nothing, so that a client may put something there; or
   * something unknown.
   */
  after: 'server' | 'nothing' | 'unknown'
  /** The name of that. */
  base?: string
  /** The name that it is given itself. */
  name?: string
}

/** From a slash on; what stands in braces may be any expression. */
const runs = /\/(?:\$?\{[^{}\n]{0,80}\}|[\w\-.~:@%<>*+=$/#]){2,300}/g
/** `https://HOST/APPLICATION/users` is written for readers, too. */
const isVariable = /[{}<>$*%#]|^:|^\d+$|^[0-9a-f-]{16,}$|^[A-Z][A-Z_]{3,}$|^$/
const isLocal = /^(?:localhost|127\.|0\.0\.0\.0|\[|[\w-]+(?::|$)|[\w.-]+:\d|[\w.-]*\bexample\.|\$|\{|<)/
const isExample = /^\/\/[\w.-]*\bexample\.\w+\//
const method = /\b(?:GET|POST|PUT|PATCH|DELETE|HEAD)\s+$/

/** `BASE + "/users"`, `{{base}}/users`, `${config.base}/users`, `$BASE/users` */
const based = /(\w+)(?:\s*\+\s*["'`]|\s*\}+|(?<=\$\w+))$/
/** `"base": "http://…`, `BASE=/api`, `const base: string = '/api` */
const named = /(\w+)["'\]]?(?:\s*:\s*\w+)?\s*(?::?=|:)\s*[$@]?["'`]?$/

/** `http.get('../shop-api/cars')`, `url = '../…'`: a page asks beside itself. Files are brought in by such texts, too. */
const beside = /(?:\.(?:get|post|put|patch|delete|ajax)\(|\bfetch\(|\burl\s*[:=])\s*["'`]\.\.$/

/** Texts that look like addresses, wherever they stand in a file. */
export function* addressesIn(text: string, isTest = false): Generator<Address> {
  for (const { 0: run, index } of text.matchAll(runs)) {
    // These are patterns of addresses, or of files.
    if (run.includes('*')) continue
    const found = startOf(text, index, run)
    // Nobody answers a test there.
    if (!found || (isTest && isExample.test(run))) continue
    const { path, ...about } = found
    const parts = path
      .replace(/[.:]+$/, '')
      .split('/')
      .slice(1)
      .map((part) => (isVariable.test(part) ? undefined : part))
    if (parts.length < 16 && (parts.length > 1 || about.name || about.base)) yield { parts, ...about }
  }
}

type Start = Omit<Address, 'parts'> & { path: string }

function startOf(text: string, at: number, run: string): Start | undefined {
  const before = text[at - 1] ?? ' '
  const start = text.slice(Math.max(0, at - 60), at)
  if (run.startsWith('//')) {
    const end = run.indexOf('/', 2)
    const isServer = before === ':' && end > 0 && isLocal.test(run.slice(2, end))
    const name = isServer && named.exec(start.replace(/\w+:$/, ''))?.[1]
    return isServer ? { path: run.slice(end), after: 'server', ...(name && { name }) } : undefined
  }
  const mayBeBased = /["'`}]/.test(before) || start.includes('$')
  const base = mayBeBased ? based.exec(start)?.[1] : undefined
  if (base) return { path: run, after: before === '}' ? 'unknown' : 'nothing', base }
  if (/["'`=]/.test(before)) {
    const name = named.exec(start)?.[1]
    return { path: run, after: 'nothing', ...(name && { name }) }
  }
  if (method.test(start) || beside.test(start)) return { path: run, after: 'nothing' }
  if (/\w:\d{2,5}$/.test(start)) return { path: run, after: 'server' }
  return before === '}' ? { path: run, after: 'unknown' } : undefined
}
