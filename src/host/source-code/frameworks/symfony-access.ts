import { listOf, recordOf } from '../../../base/record'
import type { Tracing } from '../program/natives'
import { settingsIn, withParameters } from './symfony-parameters'

// `access_control` in the settings says for whole parts of a program who may ask; the first rule that fits holds.

interface Rule {
  /** Paths begin with one of these. */
  starts: string[]
  isWhole: boolean
  asks: boolean
}

const isSecurity = /(?:^|\/)config\/(?:[\w-]+\/)*security\.ya?ml$/
const everybody = /PUBLIC_ACCESS|ANONYMOUSLY/

/** Whether those who ask for this path have to sign in, where the settings say it. */
export function isClosed(tracing: Tracing, path: string): boolean | undefined {
  const { found } = tracing
  const rules = (found.get('symfony access') as Rule[] | undefined) ?? rulesIn(tracing)
  found.set('symfony access', rules)
  const fits = ({ starts, isWhole }: Rule) =>
    starts.some((start) => (isWhole ? path === start : path.startsWith(start)))
  return rules.find(fits)?.asks
}

const rulesIn = (tracing: Tracing): Rule[] =>
  [...tracing.program.settings].flatMap(([path, text]) =>
    isSecurity.test(path)
      ? listOf(recordOf(settingsIn(text).security).access_control).flatMap((one) => ruleOf(tracing, one))
      : [],
  )

/** `^/api/(doc|info)`: of an expression, what it begins with. One that lets people in has to be understood wholly. */
function ruleOf(tracing: Tracing, entry: unknown): Rule[] {
  const { path, roles, role } = recordOf(entry)
  const [, start, choices, rest] =
    /^\^([\w/{}-]*)(?:\(([\w|/-]+)\))?(.*)$/s.exec(withParameters(tracing, String(path ?? '^/'))) ?? []
  if (start === undefined) return []
  const asks = !everybody.test(JSON.stringify(roles ?? role ?? ''))
  if (rest && rest !== '$' && !asks) return []
  const starts = choices ? choices.split('|').map((one) => start + one) : [start]
  return [{ starts, isWhole: rest === '$', asks }]
}
