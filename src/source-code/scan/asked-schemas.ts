import { uniqueName } from '../../base/unique-name'
import type { ScanOperation, ScanProject } from '../../codescan/model/records'
import { asAsked, holdsGiven } from '../types/given'
import { referencesIn, usedBy } from './complete-operations'

const sameName = (reference: string) => reference

/**
 * Removes properties from request bodies that only answers surely have. A type that both use becomes two, if that makes
 * a difference: `User`, and `UserInput` for requests.
 */
export function askOnlyForNeeded(
  operations: readonly ScanOperation[],
  components: ScanProject['components'],
  needsAll: (operation: ScanOperation) => boolean,
): void {
  const differing = new Set(components.flatMap(({ name, schema }) => (holdsGiven(schema) ? [name] : [])))
  const sent = components.map(({ name, schema }) => ({ name, schema: asAsked(schema, sameName) }))
  const links = sent.map(({ name, schema }) => ({ name, to: referencesIn(schema) }))
  for (let before = -1; before < differing.size; ) {
    before = differing.size
    for (const { name, to } of links) if (to.some((one) => differing.has(one))) differing.add(name)
  }
  const asking = operations.filter((one) => one.requestBody && !needsAll(one))
  const asked = usedBy(
    asking.map(({ requestBody }) => asAsked(requestBody, sameName)),
    sent as ScanProject['components'],
  )
  const answered = usedBy(
    operations.map((one) => (asking.includes(one) ? { ...one, requestBody: undefined } : one)),
    components,
  )
  const names = new Set(components.map(({ name }) => name))
  const renamed = new Map<string, string>()
  for (const name of asked) {
    if (!differing.has(name) || !answered.has(name)) continue
    const own = uniqueName(`${name}Input`, (one) => names.has(one), '')
    names.add(own)
    renamed.set(name, own)
  }
  const rename = (reference: string) => {
    const at = reference.lastIndexOf('/') + 1
    return reference.slice(0, at) + (renamed.get(reference.slice(at)) ?? reference.slice(at))
  }
  for (const component of [...components]) {
    const { name, schema } = component
    if (!asked.has(name) || !differing.has(name)) continue
    const own = renamed.get(name)
    if (own) components.push({ name: own, schema: asAsked(schema, rename) })
    else component.schema = asAsked(schema, rename)
  }
  for (const operation of asking)
    operation.requestBody = asAsked(operation.requestBody, rename) as ScanOperation['requestBody']
}
