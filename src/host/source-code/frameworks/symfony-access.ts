import { load } from 'js-yaml'
import { listOf, recordOf } from '../../../base/record'
import type { Tracing } from '../program/natives'

// `access_control` in the settings says for whole parts of a program who may ask; the first rule that fits holds.

interface Rule {
  /** Paths begin with one of these. */
  starts: string[]
  isWhole: boolean
  asks: boolean
}

const isSecurity = /(?:^|\/)config\/(?:packages\/)?security\.ya?ml$/
const everybody = /PUBLIC_ACCESS|ANONYMOUSLY/

/** Whether those who ask for this path have to sign in, as far as the settings say it. */
export function isClosed({ found, program }: Tracing, path: string): boolean {
  const rules = (found.get('symfony access') as Rule[] | undefined) ?? rulesIn(program.settings)
  found.set('symfony access', rules)
  const fits = ({ starts, isWhole }: Rule) =>
    starts.some((start) => (isWhole ? path === start : path.startsWith(start)))
  return rules.find(fits)?.asks ?? false
}

function rulesIn(settings: ReadonlyMap<string, string>): Rule[] {
  return [...settings].flatMap(([path, text]) => {
    if (!isSecurity.test(path)) return []
    try {
      return listOf(recordOf(recordOf(load(text)).security).access_control).flatMap(ruleOf)
    } catch {
      return [] // somebody is writing it
    }
  })
}

/** `^/api/(doc|info)`: of an expression, what it begins with. One that lets people in has to be understood wholly. */
function ruleOf(entry: unknown): Rule[] {
  const { path, roles, role } = recordOf(entry)
  const [, start, choices, rest] = /^\^([\w/{}-]*)(?:\(([\w|/-]+)\))?(.*)$/s.exec(String(path ?? '^/')) ?? []
  if (start === undefined) return []
  const asks = !everybody.test(JSON.stringify(roles ?? role ?? ''))
  if (rest && rest !== '$' && !asks) return []
  const starts = choices ? choices.split('|').map((one) => start + one) : [start]
  return [{ starts, isWhole: rest === '$', asks }]
}
