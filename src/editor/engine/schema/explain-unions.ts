import type { ErrorObject, ValidateFunction } from 'ajv'

/** The checks of the alternatives that a "oneOf" or "anyOf" lists, if they can be had one by one. */
export type AlternativeChecks = (list: unknown[]) => ValidateFunction[] | undefined

/**
 * A value that fits no alternative of "oneOf" or "anyOf" is reported once for each of them. The reader gets only
 * what keeps it from the alternative that was most likely meant.
 */
export function explainUnions(errors: ErrorObject[], checksOf: AlternativeChecks): ErrorObject[] {
  const told: ErrorObject[] = []
  // The validator reports the alternatives first, the union behind them.
  for (let index = errors.length - 1; index >= 0; index--) {
    const error = errors[index]!
    const alternatives = alternativesOf(error, checksOf)
    index -= alternatives?.flat().length ?? 0
    const fitsSeveral = Boolean(error.params.passingSchemas)
    if (!alternatives || fitsSeveral) {
      told.push(error)
      continue
    }
    const explained = alternatives.map((each) => explainUnions(each, checksOf))
    told.push(...mostLikely(explained, error.instancePath).toReversed())
  }
  return told.reverse()
}

/** What each alternative has against the value. */
function alternativesOf(
  { keyword, schema, data, instancePath, params }: ErrorObject,
  checksOf: AlternativeChecks,
): ErrorObject[][] | undefined {
  if (keyword !== 'oneOf' && keyword !== 'anyOf') return undefined
  // Behind the second that fits, the validator looks no further.
  const looked = checksOf(schema as unknown[])?.slice(0, (params.passingSchemas?.[1] ?? Infinity) + 1)
  const place = { instancePath, parentData: {}, parentDataProperty: '', rootData: {}, dynamicAnchors: {} }
  return looked?.map((check) => {
    const errors = check(data, place) ? [] : check.errors!
    check.errors = null
    return errors
  })
}

function mostLikely(alternatives: ErrorObject[][], instancePath: string): ErrorObject[] {
  const choice = commonChoice(alternatives)
  if (choice) return [choice]
  const costs = alternatives.map((errors) =>
    errors.reduce((sum, error) => sum + costOf(error, instancePath), 0),
  )
  return alternatives[costs.indexOf(Math.min(...costs))]!
}

/** How much an error speaks against its alternative having been meant. */
function costOf({ keyword, instancePath, params }: ErrorObject, union: string): number {
  const isOwn = instancePath === union
  if (keyword === 'type' && isOwn) return 10
  if (keyword === 'required' && isOwn) return params.missingProperty === '$ref' ? 10 : 3
  // A single value tells alternatives apart.
  const isSingle = keyword === 'const' || (keyword === 'enum' && params.allowedValues.length === 1)
  return isSingle ? 10 : 1
}

const asksForValue = ({ keyword }: ErrorObject) => keyword === 'const' || keyword === 'enum'

/** When each alternative asks for another value or type at the same place, that is one question. */
function commonChoice(alternatives: ErrorObject[][]): ErrorObject | undefined {
  for (const first of alternatives[0]!) {
    const isType = first.keyword === 'type'
    if (!isType && !asksForValue(first)) continue
    const same = alternatives.map((errors) =>
      errors.find(
        (error) =>
          error.instancePath === first.instancePath &&
          (isType ? error.keyword === 'type' : asksForValue(error)),
      ),
    )
    if (!same.every((error) => error !== undefined)) continue
    if (isType) return { ...first, params: { type: [...new Set(same.flatMap(({ params }) => params.type))] } }
    const allowedValues = same.flatMap(({ params }) => params.allowedValues ?? [params.allowedValue])
    return { ...first, keyword: 'enum', params: { allowedValues: [...new Set(allowedValues)] } }
  }
  return undefined
}
