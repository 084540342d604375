import { isRecord, type JsonObject } from '../../base/record'
import type { ScanOperation, ScanProject } from '../../codescan/model/records'
import { string } from '../types/basics'
import { isEmpty } from '../types/left-open'

// Details of an operation that only the others show.

const takesTexts = ({ origin, confidence }: ScanOperation) =>
  confidence !== 'low' && /\.(?:[cm]?[jt]sx?|java|php|cs|go)$/.test(origin?.file ?? '')

/** The type of a path variable in one method holds for the other methods of the path. */
export function shareVariables(operations: readonly ScanOperation[]): void {
  const known = new Map<string, unknown>()
  const keyOf = (path: string, name: unknown) => `${path.slice(0, path.indexOf(`{${name}}`))} ${name}`
  const variables = operations.flatMap((operation) =>
    operation.parameters.flatMap((parameter) => (parameter.in === 'path' ? [{ operation, parameter }] : [])),
  )
  for (const { operation, parameter } of variables) {
    const key = keyOf(operation.path, parameter.name)
    if (!isEmpty(parameter.schema) && !known.has(key)) known.set(key, parameter.schema)
  }
  for (const { operation, parameter } of variables) {
    const schema = known.get(keyOf(operation.path, parameter.name))
    if (isEmpty(parameter.schema) && schema) parameter.schema = schema as JsonObject
    // Of an address, a program gets texts: a variable that no handler reads is one, too.
    else if (isEmpty(parameter.schema) && takesTexts(operation)) parameter.schema = string
  }
  for (const operation of operations) {
    const isOpen = operation.parameters.some((one) => one.in === 'path' && isEmpty(one.schema))
    if (isOpen || !operation.gaps.includes('path-param-untyped')) continue
    operation.gaps = operation.gaps.filter((gap) => gap !== 'path-param-untyped')
    if (operation.gaps.length === 0) operation.confidence = 'high'
  }
}

/** `/:name`, and an expression for some of the same addresses: what names its variables says it all. */
export function withoutNumbered(operations: readonly ScanOperation[]): ScanOperation[] {
  const shape = ({ method, path }: ScanOperation) => `${method} ${path.replace(/\{[^}]*\}/g, '{}')}`
  const isNumbered = ({ path }: ScanOperation) => /\{\d+\}/.test(path)
  const named = new Set(operations.filter((one) => !isNumbered(one)).map(shape))
  return operations.filter((one) => !isNumbered(one) || !named.has(shape(one)))
}

/** Middleware reads these of all requests: for a log, for a cache, or to check the few that a webhook sends. */
const isOfLog =
  /(?:request|correlation|trace|span)[-_]?id$|signature|^if-(?:none-match|modified-since)$|^x-(?:amz|hub|github|gitlab|shopify|slack)-/i

/** Leaves out such headers where most operations seem to take them: they say nothing of any. */
export function withoutLogged(operations: readonly ScanOperation[]): void {
  const times = new Map<string, number>()
  const found = ({ parameters }: ScanOperation) =>
    parameters.filter((one) => one.in === 'header' && !one.required && isOfLog.test(one.name ?? ''))
  for (const { name } of operations.flatMap(found)) times.set(name!, (times.get(name!) ?? 0) + 1)
  const most = Math.max(4, operations.length / 2)
  for (const operation of operations) {
    const aside = found(operation).filter(({ name }) => times.get(name!)! > most)
    operation.parameters = operation.parameters.filter((one) => !aside.includes(one))
  }
}

/** A header that most of those who read it can't do without: middleware that they share asks for it. */
export function shareNeeded(operations: readonly ScanOperation[]): void {
  const all = new Map<string, ScanOperation['parameters']>()
  // Whether the token of a page is needed hangs on how a request is signed in, and `If-Match` on what it asks for.
  for (const one of operations.flatMap(({ parameters }) => parameters))
    if (one.in === 'header' && one.name && !/[cx]srf|^if-/i.test(one.name))
      all.set(one.name, [...(all.get(one.name) ?? []), one])
  for (const same of all.values()) {
    const needed = same.filter(({ required }) => required).length
    if (needed >= 8 && needed * 2 > same.length) for (const one of same) one.required = true
  }
}

/** Types that only led to parameters are no part of the document. */
export function inUse(
  components: ScanProject['components'],
  operations: readonly ScanOperation[],
): ScanProject['components'] {
  const used = usedBy(operations, components)
  return components.filter(({ name }) => used.has(name))
}

/** The names of all components that something refers to, also through others. */
export function usedBy(values: readonly unknown[], components: ScanProject['components']): Set<string> {
  const byName = new Map(components.map((one) => [one.name, one]))
  const used = new Set<string>()
  const follow = (value: unknown): void => {
    for (const name of referencesIn(value)) {
      if (used.has(name)) continue
      used.add(name)
      follow(byName.get(name)?.schema)
    }
  }
  for (const value of values) follow(value)
  return used
}

export const referencesIn = (value: unknown): string[] =>
  [...(JSON.stringify(value) ?? '').matchAll(/"#\/components\/schemas\/([^"]+)"/g)].map(([, name]) => name!)

/** A document may use the name of an operation only once. */
export function nameOnce(operations: ScanOperation[]): void {
  const names = new Map<string, number>()
  for (const { operationId } of operations) {
    if (operationId) names.set(operationId, (names.get(operationId) ?? 0) + 1)
  }
  for (const operation of operations) {
    if (operation.operationId && names.get(operation.operationId)! > 1) delete operation.operationId
  }
}

/** What an operation is about, where the code does not say: the first word of its path that is not the same for all. */
export function tagRest(operations: readonly ScanOperation[]): void {
  const paths = operations.map(({ path }) => path.split('/').slice(1))
  const [first = []] = paths
  let shared = 0
  while (paths.every((parts) => shared < parts.length - 1 && parts[shared] === first[shared])) {
    if (first.length === 0) break
    shared++
  }
  for (const [index, operation] of operations.entries()) {
    if (operation.tags?.length) continue
    const words = paths[index]!.filter((part) => part && !/^\{|^(?:api|rest|v\d+(?:\.\d+)?)$/i.test(part))
    const own = words.find((word) => paths[index]!.indexOf(word) >= shared)
    operation.tags = [own ?? words.at(-1) ?? 'default']
  }
}

/** A reference that leads nowhere would spoil the whole document: what it means is not known. */
export function openReferences(value: unknown, isKnown: (name: string) => boolean): void {
  if (Array.isArray(value)) for (const one of value) openReferences(one, isKnown)
  if (!isRecord(value)) return
  const { $ref } = value
  if (typeof $ref === 'string') {
    const [, name] = /^#\/components\/schemas\/([^/]+)$/.exec($ref) ?? []
    if (name === undefined || !isKnown(name)) delete value.$ref
  }
  for (const one of Object.values(value)) openReferences(one, isKnown)
}
