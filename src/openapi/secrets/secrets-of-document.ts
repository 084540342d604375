import { isRecord, type JsonObject } from '../../base/record'
import type { Steps } from '../../base/steps'
import { publicPart } from './document'
import { removed } from './stand-in'
import { isFoundElsewhere, secretsIn } from './without-secrets'

/** An edit leaves all other parts of a document the objects that they were. */
const known = new WeakMap<object, string[]>()

/**
 * The examples and settings of a document that `publicPart` hides: they stand again in what is made of it, such as
 * sample rows and programs, where nothing tells what they are.
 */
export function* secretsOfDocument(document: unknown): Steps<string[]> {
  const found = new Set<string>()
  for (const [name, part] of isRecord(document) ? partsOf(document) : []) {
    let secrets = known.get(part)
    if (!secrets) {
      secrets = []
      compare(part, publicPart(part, name), secrets)
      known.set(part, secrets)
    }
    for (const secret of secrets) found.add(secret)
    yield
  }
  return [...found]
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

function compare(part: unknown, open: unknown, secrets: string[]): void {
  if (part === open) return
  if (typeof part === 'string') {
    const hidden = open === removed ? [part] : secretsIn(part)
    secrets.push(...hidden.filter(isFoundElsewhere))
  } else if (Array.isArray(part) && Array.isArray(open)) {
    for (const [index, item] of part.entries()) compare(item, open[index], secrets)
  } else if (isRecord(part) && isRecord(open)) {
    for (const [key, member] of Object.entries(part)) compare(member, open[key], secrets)
  }
}
