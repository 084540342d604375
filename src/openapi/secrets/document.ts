import { hasBraces } from '../../base/names-in-braces'
import { isPlainWord } from '../../base/plain-word'
import { isRecord, type JsonObject, listOf, textOf } from '../../base/record'
import { isSecretValue, looksRandom, mayNameSecret } from '../../base/secret-name'
import { setMember } from '../document'
import { PROTOCOLS } from '../operation-protocol'
import { isCredential, letsIn } from './credentials'
import { isRandom } from './made-up'
import { asReference, removed, type StandIn, unlessWord } from './stand-in'
import { publicProse, publicText, publicUrl } from './text'
import { publicExample, publicValue } from './value'

// Documentation leaves the machine: for assistants, readers and files. It loses only what can't be a word of it.

/** An address holds the values of its server's variables; the secret ones give way to their names. */
export function withoutSecretVariables(url: string, servers: unknown[]): string {
  const variables = servers.flatMap((server) =>
    isRecord(server) && isRecord(server.variables) ? Object.entries(server.variables) : [],
  )
  return variables.reduce((shown, [name, variable]) => {
    const value = isRecord(variable) && textOf(variable.default)
    return value && !isPlainWord(value) && letsIn(name, value)
      ? shown.replaceAll(value, asReference(name))
      : shown
  }, url)
}

const values = new Set('example default const value dataValue serializedValue x-example x-default'.split(' '))

/** The author names what stands in these. So "default" is a response there, and no value. */
const maps = new Set(
  (
    '$defs callbacks definitions headers links parameters pathItems patternProperties properties requestBodies ' +
    'responses schemas securitySchemes variables'
  ).split(' '),
)
const protocolKeys = new Set(PROTOCOLS.map((protocol) => `x-${protocol}`))

/** The values to choose from say what there is. Only what nobody could remember is no word of the document. */
const choicesOf = ({ enum: own, schema }: JsonObject): unknown[] =>
  listOf(own ?? (isRecord(schema) && schema.enum)).filter(
    (value) => !(typeof value === 'string' && isRandom(value)),
  )

/**
 * A document or a part of it. The examples in it go by the name of their parameter or property.
 *
 * @param standIn what stands in place of a secret
 * @param copies of other parts of the same document
 */
export const publicPart = (
  part: unknown,
  name = '',
  standIn: StandIn = unlessWord,
  copies: Copies = new Map(),
): unknown => openPart(part, name, { standIn, copies })

/** What occurs in several places does so in the copy. */
export type Copies = Map<unknown, unknown>

interface Copying {
  standIn: StandIn
  copies: Copies
}

function openPart(part: unknown, name: string, copying: Copying): unknown {
  if (typeof part === 'string') {
    return looksRandom(part) && isSecretValue(name, part) ? copying.standIn(part) : publicProse(part)
  }
  return copiedOnce(part, name, copying, () => {
    if (isRecord(part)) return openRecord(part, name, copying)
    if (!Array.isArray(part)) return part
    // The texts of a list name fields, tags or scopes: they are no values of what is around them.
    return part.map((item) => openPart(item, typeof item === 'string' ? '' : name, copying))
  })
}

function copiedOnce(source: unknown, name: string, { copies }: Copying, copy: () => unknown): unknown {
  // By the name of a secret, the same object loses more than elsewhere.
  if (typeof source !== 'object' || mayNameSecret(name)) return copy()
  if (!copies.has(source)) copies.set(source, copy())
  return copies.get(source)
}

/** "appid" and "key" name a secret only where a request carries them. */
const carriedName = (name: string): string =>
  !mayNameSecret(name) && isCredential(name, '') ? 'session key' : name

/** Undefined for what is no parameter. A cookie is the key to a session, whatever it is called. */
export function parameterName({ in: place, name }: { in?: unknown; name?: unknown }): string | undefined {
  const text = place ? textOf(name) : undefined
  return place === 'cookie' && text && !mayNameSecret(text) ? 'session key' : text && carriedName(text)
}

/** Further members hold data of other programs; only these describe an API. */
const isForeign = (key: string): boolean => key.startsWith('x-') && key !== 'x-webhooks'

function openRecord(part: JsonObject, around: string, copying: Copying): JsonObject {
  const { standIn } = copying
  const own = part.format === 'password' ? 'password' : (parameterName(part) ?? around)
  const choices = choicesOf(part)
  const open = (value: unknown) =>
    choices.includes(value) ? value : copiedOnce(value, own, copying, () => publicValue(value, own, standIn))
  return mapMembers(part, (member, key) => {
    if (values.has(key)) return open(member)
    if (Array.isArray(member) && (key === 'enum' || key === 'examples')) {
      const shown = member.map(open)
      // A list of choices has each of them once.
      return shown.filter((value, at) => value !== removed || shown.indexOf(value) === at)
    }
    if (isRecord(member)) {
      if (protocolKeys.has(key)) return publicSettings(member)
      if (maps.has(key)) {
        const nameOf = key === 'variables' ? carriedName : String
        // A link names values for the parameters of another operation.
        return mapMembers(member, (each, name) =>
          typeof each === 'string' ? publicValue(each, name, standIn) : openPart(each, nameOf(name), copying),
        )
      }
      if (key === 'examples') return mapMembers(member, (each) => openPart(each, own, copying))
    }
    if (isForeign(key)) return publicExample(member, (_, value) => standIn(value), key, standIn)
    if (typeof member !== 'string') return openPart(member, own, copying)
    return key === 'url' ? publicText(publicUrl(member, letsIn, standIn)) : openPart(member, key, copying)
  })
}

/**
 * An "x-…" object of a protocol: where it connects, with what, and what is said then.
 *
 * @param standIn what stands in place of a secret, be it a word or not
 */
export const publicSettings = (settings: JsonObject, standIn?: StandIn): JsonObject =>
  mapMembers(settings, (member, key) => {
    if (key === 'messages' && Array.isArray(member)) {
      return member.map((message) =>
        isRecord(message) ? publicSettings(message, standIn) : publicValue(message, '', standIn),
      )
    }
    if (/schema$/i.test(key)) return publicPart(member)
    if (typeof member !== 'string' || !codeAndProse.has(key)) return publicValue(member, key, standIn)
    const open = member.replace(
      /(\w+)(\s*:\s*)"([^"\n]+)"/g,
      (all, name: string, sign: string, value: string) =>
        isSecretValue(name, value) && !hasBraces(value)
          ? `${name}${sign}"${(standIn ?? unlessWord)(value, name)}"`
          : all,
    )
    return publicProse(open, standIn)
  })

/** "token: String" or "string token = 1" declare one, they don't tell it. */
const codeAndProse = new Set(['query', 'proto', 'protoText', 'description'])

function mapMembers(record: JsonObject, change: (member: unknown, name: string) => unknown): JsonObject {
  const changed: JsonObject = {}
  for (const name of Object.keys(record)) setMember(changed, name, change(record[name], name))
  return changed
}
