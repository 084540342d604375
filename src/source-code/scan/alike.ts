import { recordOf } from '../../base/record'
import type { ScanOperation } from '../../codescan/model/records'
import { groupBy } from '../../openapi/import/group-by'

// Handlers that read and handlers that change things don't all say the same. Where they seem to, something that stands
// around them all was followed, and not they.

/** So many handlers, and this share of all. */
const [fewest, share] = [25, 0.25]
const fewestOfKind = 3

const answersOf = ({ responses }: ScanOperation) =>
  responses.filter(({ statusCode }) => !/^[45]/.test(statusCode))

/** Pages and redirects are alike everywhere, and so is what has no answer. */
const isOfPages = (one: ScanOperation): boolean =>
  answersOf(one).every(
    ({ statusCode, content = [] }) =>
      /^3|^204$/.test(statusCode) || content.some(({ schema }) => recordOf(schema).type === 'string'),
  )

const saidBy = (one: ScanOperation): string =>
  JSON.stringify([
    one.parameters.filter((parameter) => parameter.in !== 'path'),
    answersOf(one).map(({ statusCode, content }) => [statusCode, content]),
  ])

const bodyOf = ({ requestBody }: ScanOperation) => JSON.stringify(requestBody)

/** @param operations those of one program */
export function doubtAlike(operations: readonly ScanOperation[]): void {
  for (const alike of groupBy(operations, saidBy).values()) {
    const handlers = new Set(alike.map(({ origin }) => `${origin?.file}:${origin?.line}`))
    const changing = alike.filter(({ method }) => method !== 'GET')
    const isOdd =
      handlers.size >= fewest &&
      alike.length >= share * operations.length &&
      Math.min(changing.length, alike.length - changing.length) >= fewestOfKind &&
      new Set(changing.map(bodyOf)).size === 1
    if (!isOdd || isOfPages(alike[0]!)) continue
    for (const one of alike) {
      const unsure = ['response-schema-unknown', ...(one.requestBody ? ['body-schema-unknown'] : [])]
      one.gaps = [...new Set([...one.gaps, ...unsure])].sort()
      if (one.confidence === 'high') one.confidence = 'medium'
    }
  }
}
