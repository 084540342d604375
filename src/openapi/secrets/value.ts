import { isRecord, type JsonObject } from '../../base/record'
import { isSecretName, isSecretValue } from '../../base/secret-name'
import { tryJson } from '../../base/try-json'
import { asRemoved, holdsOnlyVariables } from './stand-in'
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
  return Object.fromEntries(
    Object.entries(record).map(([key, member]) => [
      key,
      change(member, (key === 'value' && secret) || outer + key),
    ]),
  )
}

type StandIn = (name: string, value: unknown) => string

/**
 * An example without secrets, at any depth. Numbers stay numbers, so that it still fits its schema.
 *
 * @param standIn what stands in place of a secret
 */
export function publicExample(value: unknown, standIn: StandIn, name = ''): unknown {
  if (Array.isArray(value)) return value.map((item) => publicExample(item, standIn, name))
  if (isRecord(value)) return mapNamed(value, name, (member, key) => publicExample(member, standIn, key))
  if (typeof value === 'number') return isSecretValue(name, value) ? 0 : value
  if (typeof value !== 'string') return value
  return isSecretValue(name, value) && value && !holdsOnlyVariables(value)
    ? standIn(name, value)
    : withoutSecrets(value)
}

/** The same for one that is to be read; JSON and other markup within its texts may hold secrets as well. */
export function publicValue(value: unknown, name = ''): unknown {
  if (Array.isArray(value))
    return value.map((item, at) => publicValue(item, optionName(value[at - 1]) ?? name))
  if (isRecord(value)) return mapNamed(value, name, publicValue)
  if (typeof value !== 'string') return publicExample(value, asRemoved, name)
  const parsed = /^\s*[[{]/.test(value) && tryJson(value)
  if (!parsed) {
    return publicExample(publicUrl(publicMarkup(value)), asRemoved, name)
  }
  const open = publicValue(parsed)
  return JSON.stringify(open) === JSON.stringify(parsed) ? value : JSON.stringify(open, null, 2)
}

/** ["--token", "…"] */
const optionName = (before: unknown): string | undefined =>
  typeof before === 'string' ? before.match(/^--?([\w-]+)$/)?.[1] : undefined
