/*
 * Derives the request form of schemas from components that answers use as well, and changes the
 * operations and components in place. Operations are grouped by the validation groups they are
 * checked for, as one type may need different properties in each. The groups run one after another
 * on the same components, so a later one also sees the copies that earlier ones added.
 */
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
  groupsOf: (operation: ScanOperation) => readonly string[] | undefined,
): void {
  const alike = new Map<string, ScanOperation[]>()
  for (const one of operations) {
    if (!one.requestBody || needsAll(one)) continue
    // The order of names counts in this key; * stands for operations without groups.
    const groups = groupsOf(one)?.join(' ') ?? '*'
    alike.set(groups, [...(alike.get(groups) ?? []), one])
  }
  for (const asking of alike.values()) askFor(asking, operations, components, groupsOf(asking[0]!))
}

/** The same for requests that are checked for the same. */
function askFor(
  asking: readonly ScanOperation[],
  operations: readonly ScanOperation[],
  components: ScanProject['components'],
  groups: readonly string[] | undefined,
): void {
  const differing = new Set(
    components.flatMap(({ name, schema }) => (holdsGiven(schema, groups) ? [name] : [])),
  )
  const sent = components.map(({ name, schema }) => ({ name, schema: asAsked(schema, sameName, groups) }))
  const links = sent.map(({ name, schema }) => ({ name, to: referencesIn(schema) }))
  // Whatever refers to a differing type differs, too: if Order holds User and User differs, a
  // round adds Order. It ends when a round adds nothing.
  for (let before = -1; before < differing.size; ) {
    before = differing.size
    for (const { name, to } of links) if (to.some((one) => differing.has(one))) differing.add(name)
  }
  const asked = usedBy(
    asking.map(({ requestBody }) => asAsked(requestBody, sameName, groups)),
    sent as ScanProject['components'],
  )
  // All other uses count here, including request bodies of other groups, so their type stays as it
  // is.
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
  // Only the last part of a reference is a name; types without a copy keep theirs.
  const rename = (reference: string) => {
    const at = reference.lastIndexOf('/') + 1
    return reference.slice(0, at) + (renamed.get(reference.slice(at)) ?? reference.slice(at))
  }
  // Walks over a copy, because the loop appends to the list itself.
  for (const component of [...components]) {
    const { name, schema } = component
    if (!asked.has(name) || !differing.has(name)) continue
    const own = renamed.get(name)
    if (own) components.push({ name: own, schema: asAsked(schema, rename, groups) })
    else component.schema = asAsked(schema, rename, groups)
  }
  for (const operation of asking)
    operation.requestBody = asAsked(operation.requestBody, rename, groups) as ScanOperation['requestBody']
}
