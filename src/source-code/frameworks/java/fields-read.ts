import { isRecord } from '../../../base/record'
import type { Expression, FunctionCode, Parameter } from '../../code'
import type { Contract } from '../../program/contract'
import { isLogging } from '../../sign-in/anonymous/expressions'

// `void find(Filter filter)` may look at some fields of it alone: nobody has to know the others.

const deepest = 4

interface Uses {
  /** What is asked of the object, in small letters. */
  names: Set<string>
  /** Functions that get it: their names, and as which argument. */
  handed: { name: string; at: number }[]
  /** It went where nobody can follow. */
  isElsewhere: boolean
}

const isIt = (one: unknown, name: string): boolean => isRecord(one) && one.is === 'name' && one.name === name

function look(code: unknown, name: string, uses: Uses): void {
  if (Array.isArray(code)) for (const part of code) look(part, name, uses)
  if (!isRecord(code)) return
  if (isIt(code, name)) {
    uses.isElsewhere = true
    return
  }
  // `owner = owners.next()` reads nothing of the first one.
  if (code.is === 'set' && isIt(code.to, name)) {
    look(code.value, name, uses)
    return
  }
  const one = code as unknown as Expression
  if (one.is === 'member' && isIt(one.of, name)) {
    uses.names.add(one.name.replace(/^(?:get|is)(?=[A-Z])/, '').toLowerCase())
    return
  }
  if (one.is === 'call') {
    const { to, args } = one
    // `filter.setName(…)` reads nothing, and a log doesn't matter.
    const isSet = to.is === 'member' && isIt(to.of, name) && /^set[A-Z]/.test(to.name)
    if (!isSet) look(to, name, uses)
    const called = to.is === 'member' || to.is === 'name' ? to.name : ''
    const isLog = to.is === 'member' && isLogging(to)
    for (const [at, { value }] of args.entries())
      if (!isIt(value, name)) look(value, name, uses)
      else if (!isLog) uses.handed.push({ name: called, at })
    return
  }
  for (const part of Object.values(code)) look(part, name, uses)
}

/** The fields of a parameter that a handler looks at, in small letters; undefined if it may be all of them. */
export function fieldsRead(
  { helpers }: Contract,
  method: FunctionCode,
  parameter: Parameter | undefined,
  depth = 0,
): ReadonlySet<string> | undefined {
  // What an interface promises, code out of sight does.
  if (!parameter || method.body.length === 0 || depth > deepest) return undefined
  const uses: Uses = { names: new Set(), handed: [], isElsewhere: false }
  look(method.body, parameter.name, uses)
  if (uses.isElsewhere) return undefined
  for (const { name, at } of uses.handed) {
    const followed = [...helpers]
      .map(([code]) => code)
      .filter((code) => code.name === name && code !== method)
    if (followed.length === 0) return undefined
    for (const code of followed) {
      const more = fieldsRead({ helpers } as Contract, code, code.parameters[at], depth + 1)
      if (!more) return undefined
      for (const one of more) uses.names.add(one)
    }
  }
  // A page may show what its handler never looks at.
  return uses.names.size > 0 ? uses.names : undefined
}
