import { fillJsonBraces, hasBraces } from '../../base/names-in-braces'
import { isRecord, type JsonObject } from '../../base/record'
import { isSecretName, isSecretValue } from '../../base/secret-name'
import { tryJson } from '../../base/try-json'
import { setMember } from '../document'
import { letsIn } from './credentials'
import { asRedacted, asRemoved, holdsOnlyVariables, type StandIn } from './stand-in'
import { publicMarkup, publicUrl } from './text'
import { withoutSecrets } from './without-secrets'

/**
 * Changes each member by the name that tells what it is: "API_KEY" for the value in { name: "API_KEY", value: "…" },
 * "password_new" for { password: { new: "…" } }.
 */
function mapNamed(
  record: JsonObject,
  around: string,
  change: (member: unknown, name: string) => unknown,
): JsonObject {
  const secret = [record.name, record.key, around].find(
    (name): name is string => typeof name === 'string' && isSecretName(name),
  )
  const outer = /passw/i.test(around) ? `${around}_` : ''
  const changed: JsonObject = {}
  for (const key of Object.keys(record))
    setMember(changed, key, change(record[key], (key === 'value' && secret) || outer + key))
  return changed
}

/**
 * An example without secrets, at any depth. Numbers stay numbers, so that it still fits its schema.
 *
 * @param standIn what stands in place of a value that is secret by its name
 * @param inText what stands in place of a secret within a longer text
 */
export function publicExample(
  value: unknown,
  standIn: (name: string, value: string) => string,
  name = '',
  inText: StandIn = asRedacted,
): unknown {
  const open = (inner: unknown, key: string) => publicExample(inner, standIn, key, inText)
  if (Array.isArray(value)) return value.map((item) => open(item, name))
  if (isRecord(value)) return mapNamed(value, name, open)
  if (typeof value === 'number') {
    return isSecretValue(name, value) && standIn(name, String(value)) !== String(value) ? 0 : value
  }
  if (typeof value !== 'string') return value
  const shown =
    isSecretValue(name, value) && value && !holdsOnlyVariables(value) ? standIn(name, value) : value
  return shown === value ? withoutSecrets(value, [], inText) : shown
}

/**
 * The same for one that is to be read; JSON and other markup within its texts may hold secrets as well.
 *
 * @param standIn what stands in place of a secret
 */
export const publicValue = (value: unknown, name = '', standIn?: StandIn): unknown =>
  openValue(value, name, standIn, false)

/** @param isInJson whether it stands in a text, where the name of a variable can stand for a number */
function openValue(value: unknown, name: string, standIn: StandIn | undefined, isInJson: boolean): unknown {
  const open = (inner: unknown, key: string) => openValue(inner, key, standIn, isInJson)
  if (Array.isArray(value)) return value.map((item, at) => open(item, optionName(value[at - 1]) ?? name))
  if (isRecord(value)) return mapNamed(value, name, open)
  const byName = standIn ? (name: string, secret: string) => standIn(secret, name) : asRemoved
  if (typeof value !== 'string') {
    const variable = isInJson && isSecretValue(name, value) ? byName(name, String(value)) : ''
    return hasBraces(variable) ? withoutQuotes + variable : publicExample(value, byName, name)
  }
  if (value.startsWith(withoutQuotes)) return value
  const parsed = /^\s*[[{]/.test(value) && tryJson(withQuotes(value))
  if (!parsed) {
    return publicExample(publicUrl(publicMarkup(value, standIn), letsIn, standIn), byName, name, standIn)
  }
  const shown = JSON.stringify(openValue(parsed, '', standIn, true), null, 2)
  return shown === JSON.stringify(parsed, null, 2) ? value : shown.replace(marked, '$1')
}

/** No other text begins with this sign. */
const withoutQuotes = '\0'
const marked = /"\\u0000([^"]*)"/g

const withQuotes = (json: string): string =>
  fillJsonBraces(
    json,
    () => undefined,
    (_, written) => JSON.stringify(withoutQuotes + written),
  )

/** ["--token", "…"] */
const optionName = (before: unknown): string | undefined =>
  typeof before === 'string' ? before.match(/^--?([\w-]+)$/)?.[1] : undefined
