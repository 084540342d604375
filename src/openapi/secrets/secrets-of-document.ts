import { knownSecrets } from '../../base/known-secrets'
import { isPlainWord } from '../../base/plain-word'
import { isRecord, type JsonObject } from '../../base/record'
import type { Steps } from '../../base/steps'
import { type Copies, publicPart } from './document'
import { asRedacted, removed, type StandIn } from './stand-in'
import { isFoundElsewhere, secretsIn } from './without-secrets'

interface Told {
  secrets: string[]
  /** Values to choose from: whoever has the same one tells nothing. */
  choices: string[]
}

/** An edit leaves all other parts of a document the objects that they were. */
const known = new WeakMap<object, Told>()

/**
 * The examples and settings of a document that `publicPart` hides: they stand again in what is made of it, such as
 * sample rows and programs, where nothing tells what they are.
 *
 * @param copies takes in what `publicPart` leaves, for whoever needs that too
 */
export function* secretsOfDocument(document: unknown, copies?: Copies): Steps<string[]> {
  const found = new Set<string>()
  const choices = new Set<string>()
  for (const [name, part] of isRecord(document) ? partsOf(document) : []) {
    let told = known.get(part)
    if (!told) {
      told = { secrets: [], choices: [] }
      compare(part, publicPart(part, name, undefined, copies), told)
      known.set(part, told)
    }
    for (const secret of told.secrets) found.add(secret)
    for (const choice of told.choices) choices.add(choice)
    yield
  }
  return [...found].filter((secret) => !choices.has(secret))
}

/** Small enough to be read between two frames. */
function* partsOf(document: JsonObject): Generator<[name: string, part: object]> {
  for (const [key, member] of Object.entries(document)) {
    if (!isRecord(member) && !Array.isArray(member)) continue
    if (key === 'paths' || key === 'components') for (const [, group] of named(member)) yield* named(group)
    else yield [key, member]
  }
}

const named = (value: object): [string, object][] =>
  Object.entries(value).filter((entry): entry is [string, object] => Object(entry[1]) === entry[1])

const isTold = (value: unknown): value is string =>
  typeof value === 'string' && isFoundElsewhere(value) && !isPlainWord(value)

function compare(part: unknown, open: unknown, told: Told): void {
  if (part === open) return
  if (typeof part === 'string') {
    told.secrets.push(...(open === removed ? [part] : secretsIn(part)).filter(isTold))
  } else if (Array.isArray(part) && Array.isArray(open)) {
    for (const [index, item] of part.entries()) compare(item, open[index], told)
  } else if (isRecord(part) && isRecord(open)) {
    if (Array.isArray(open.enum)) told.choices.push(...open.enum.filter(isTold))
    for (const [key, member] of Object.entries(part)) compare(member, open[key], told)
  }
}

/** A copy in which none of the secrets stands anywhere. What holds none stays the same object. */
export function withoutKnown(
  document: unknown,
  secrets: Iterable<string>,
  standIn: StandIn = asRedacted,
): unknown {
  const sought = knownSecrets(secrets)
  if (sought.size === 0) return document
  const copies = new Map<unknown, unknown>()
  const open = (value: unknown): unknown => {
    if (typeof value === 'string') return sought.without(value, standIn)
    if (typeof value !== 'object' || value === null) return value
    if (!copies.has(value)) copies.set(value, changed(value))
    return copies.get(value)
  }
  const changed = (value: object): unknown => {
    const members = Object.entries(value).map(([key, member]) => [key, open(member)] as const)
    if (members.every(([key, member]) => member === (value as JsonObject)[key])) return value
    return Array.isArray(value) ? members.map(([, member]) => member) : Object.fromEntries(members)
  }
  return open(document)
}
