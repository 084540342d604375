import type { Expression, FunctionCode, Statement } from '../code'

// Functions without a type that may give nothing back: `if not found: return None`

/** `if (!$car) return null`: who calls this with a thing gets an answer, and so it says nothing of that. */
function asks(when: Expression | undefined, names: ReadonlySet<string>): boolean {
  if (when?.is === 'name') return names.has(when.name)
  if (when?.is === 'not') return asks(when.of, names)
  // `if isinstance(car, Boat): return None`
  if (when?.is === 'call' && when.to.is === 'name' && when.to.name === 'isinstance')
    return asks(when.args[0]?.value, names)
  return when?.is === 'same' && (asks(when.left, names) || asks(when.right, names))
}

const isNothing = (one: Expression | undefined) => !one || (one.is === 'constant' && one.value === null)

const returns = (body: readonly Statement[]): boolean => body.at(-1)?.is === 'return'

function gives(body: readonly Statement[], names: ReadonlySet<string>): boolean {
  for (const one of body) {
    if (one.is === 'return') return isNothing(one.value)
    if ('body' in one && gives(one.body, names)) return true
    if (one.is !== 'ways') continue
    const own = one.ways.filter(({ when }) => !asks(when, names))
    if (own.some((way) => gives(way.body, names))) return true
    const [only, another] = one.ways
    // `if (car) return shown(car)`: what follows is for those who have none.
    if (only && !another && only.when?.is !== 'not' && own.length === 0 && returns(only.body)) return false
  }
  return false
}

/** The last that it does is done only if a condition holds: else it returns nothing. */
function mayMissAll(body: readonly Statement[], names: ReadonlySet<string>): boolean {
  const last = body.at(-1)
  return last?.is === 'ways' && last.ways.every(({ when }) => when !== undefined && !asks(when, names))
}

const known = new WeakMap<FunctionCode, boolean>()

export function mayGiveNothing(code: FunctionCode): boolean {
  const before = known.get(code)
  if (before !== undefined) return before
  const names = new Set(code.parameters.map(({ name }) => name))
  const found = gives(code.body, names) || mayMissAll(code.body, names)
  known.set(code, found)
  return found
}
