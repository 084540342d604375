import { isRecord, listOf, recordOf, textOf } from '../../base/record'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import { getOperation, listOperationMethods } from '../../openapi/path-item'

export interface BreakingChange {
  breaking: boolean
  message: string
}

const breaks = (message: string): BreakingChange => ({ breaking: true, message })
const union = (a: readonly string[], b: readonly string[]) => [...new Set([...a, ...b])]

/** What the callers of an API have to know of its new document. */
export function diffContracts(before: OpenApiDocument, after: OpenApiDocument): BreakingChange[] {
  const [old, now] = [recordOf(before.paths), recordOf(after.paths)]
  return union(Object.keys(old), Object.keys(now)).flatMap((path) =>
    union(listOperationMethods(old[path]), listOperationMethods(now[path])).flatMap((method) => {
      const [was, is] = [operationOf(old[path], method), operationOf(now[path], method)]
      const name = `Operation ${method.toUpperCase()} ${path}`
      if (!is) return [breaks(`${name} was removed.`)]
      if (!was) return [{ breaking: false, message: `${name} was added.` }]
      return [...parameterChanges(was, is), ...bodyChanges(was, is), ...responseChanges(was, is)]
    }),
  )
}

const operationOf = (pathItem: unknown, method: string): Operation | undefined =>
  isRecord(pathItem) ? getOperation(pathItem, method) : undefined

function parametersOf(operation: Operation) {
  return listOf(operation.parameters)
    .filter(isRecord)
    .map((parameter) => ({
      name: textOf(parameter.name),
      place: textOf(parameter.in) || 'query',
      required: parameter.required === true,
      type: recordOf(parameter.schema).type,
    }))
}

function parameterChanges(was: Operation, is: Operation): BreakingChange[] {
  const [old, now] = [parametersOf(was), parametersOf(is)]
  const same = (a: (typeof old)[number], list: typeof old) =>
    list.find(({ name, place }) => name === a.name && place === a.place)
  const changed = old.flatMap((parameter) => {
    const { name, place, required, type } = parameter
    const next = same(parameter, now)
    if (!next) return [breaks(`Parameter ${name} (${place}) was removed.`)]
    const isOther = type && next.type && JSON.stringify(type) !== JSON.stringify(next.type)
    return [
      ...(!required && next.required ? [breaks(`Parameter ${name} became required.`)] : []),
      ...(isOther ? [breaks(`Parameter ${name} type changed from ${type} to ${next.type}.`)] : []),
    ]
  })
  const added = now.filter((parameter) => parameter.required && !same(parameter, old))
  return [...changed, ...added.map(({ name }) => breaks(`Required parameter ${name} was added.`))]
}

function bodyChanges(was: Operation, is: Operation): BreakingChange[] {
  const isRequired = ({ requestBody }: Operation) => recordOf(requestBody).required === true
  return !isRequired(was) && isRequired(is) ? [breaks('Request body became required.')] : []
}

function responseChanges(was: Operation, is: Operation): BreakingChange[] {
  const codes = ({ responses }: Operation) =>
    Object.keys(recordOf(responses)).filter((code) => /^2\d\d$/.test(code))
  const left = new Set(codes(is))
  return codes(was).flatMap((code) =>
    left.has(code) ? [] : [breaks(`Success response ${code} was removed.`)],
  )
}
