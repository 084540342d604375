import { isRecord } from '../../../base/record'
import { readText } from '../../../openapi/navigation/read-members'
import type { Translate } from '../../../request/model/translate'
import { writtenValue } from '../written-value'
import type { ScenarioAssertion } from './scenario-plan'

type Operands<Kind = ScenarioAssertion> = Kind extends ScenarioAssertion ? Omit<Kind, 'name'> : never

/** The assertion as the runner takes it; nothing for one that it could not check. */
export function normalizeAssertion(value: unknown, t: Translate): ScenarioAssertion | undefined {
  const operands = isRecord(value) ? operandsOf(value) : undefined
  if (!operands || !isRecord(value)) return undefined
  return { ...operands, name: readText(value.name) ?? defaultName(operands, t) }
}

function operandsOf(given: Record<string, unknown>): Operands | undefined {
  const { assert } = given
  switch (assert) {
    case 'status': {
      const value = positiveNumberOf(given.value ?? given.equals)
      return value && Number.isInteger(value) && value >= 100 && value <= 599 ? { assert, value } : undefined
    }
    case 'header': {
      const key = readText(given.key)
      const contains = readText(given.contains)
      return key ? { assert, key, ...(contains && { contains }) } : undefined
    }
    case 'bodyContains': {
      const contains = readText(given.contains)
      return contains ? { assert, contains } : undefined
    }
    case 'bodyEquals': {
      const { body } = given
      return body === undefined || body === null ? undefined : { assert, body: writtenValue(body) }
    }
    case 'jsonPath': {
      const path = readText(given.path)
      if (!path) return undefined
      const expectsValue = given.equals !== undefined
      return {
        assert,
        path,
        ...(expectsValue && { equals: given.equals }),
        ...((given.exists !== undefined || !expectsValue) && { exists: given.exists !== false }),
      }
    }
    case 'responseTime': {
      const max = positiveNumberOf(given.max)
      return max ? { assert, max } : undefined
    }
  }
  return undefined
}

function defaultName(operands: Operands, t: Translate): string {
  const kind = operands.assert === 'header' && operands.contains ? 'headerContains' : operands.assert
  return t(`aiChat.scenarioFlow.assert.${kind}`, { ...operands })
}

/** Models write numbers as texts, too. */
function positiveNumberOf(value: unknown): number | undefined {
  const number = typeof value === 'number' || typeof value === 'string' ? Number(value) : 0
  return number > 0 && Number.isFinite(number) ? number : undefined
}
