import { isRecord, type JsonObject } from '../base/record'
import { isSecretName, isSecretValue } from '../base/secret-name'

const keyName =
  /^(?:key|sig|signature|code|jwt|auth|appid|app[-_]id)$|[-_](?:key|sig|signature|auth)$|(?:access|app|auth|client|consumer|private|subscription)key$/i
const harmless = /(?:idempotency|sort|partition|primary|object|cache)[-_]?key/i

/** These go with a request without saying who sends it. */
const anonymous = /(?:csrf|xsrf|device|push)[-_]?tokens?/i

/** Whether whoever knows the value under this name may use the API. */
export const isApiKey = (name: string, value: string): boolean =>
  isCredential(name, value) && !anonymous.test(name)

/** Whether the value under this name must not get into a document. */
export const isCredential = (name: string, value: string): boolean =>
  isSecretName(name) ? isSecretValue(name, value) : keyName.test(name) && !harmless.test(name)

/**
 * Secrets that give themselves away: signed tokens, private keys, and the keys and bot addresses of large services. But
 * "Basic authentication" and "Bearer YOUR_TOKEN" are words.
 */
const secretFormats = new RegExp(
  [
    /\beyJ[\w-]{8,}\.[\w-]{4,}(?:\.[\w-]*)?/,
    /-----BEGIN [A-Z ]*PRIVATE KEY-----(?:[^-]*-----END [A-Z ]*PRIVATE KEY-----)?/,
    /\b(?:sk|rk|pk)_(?:live|test)_\w{8,}/,
    /\b(?:gh[pousr]|github_pat)_\w{20,}/,
    /\b(?:dop_v1|hf|lin_api|npm|shp[a-z]{2}|whsec)_[A-Za-z\d+/]{30,}/,
    /\b(?:sk|glpat|GOCSPX|PMAK)-[\w-]{20,}/,
    /\bxox[abeprs]-[\w-]{10,}/,
    /\bA(?:KIA|SIA)[A-Z\d]{16}\b/,
    /\bAIza[\w-]{30,}|\bya29\.[\w-]{20,}/,
    /\bSG\.[\w-]{16,}\.[\w-]{16,}/,
    /\b(?:bot)?\d{6,}:[\w-]{30,}/,
    /(?<=\s(?:-u|--user)[ =]["']?[^\s:"']{1,80}:)(?=[^\s"']*\d)(?=[^\s"']*[a-z])[^\s"']{6,}/,
    /(?<=\b[Bb]asic )(?=[\w+/]*(?:[\d=]|[a-z][A-Z]))[\w+/=-]{12,}/,
    /(?<=\b[Bb]earer )(?!auth|your|YOUR|access|ACCESS)(?=[\w.~+/-]*(?:[\d=]|[a-z][A-Z]|[a-z]{16}))[\w.~+/=-]{12,}/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'g',
)

const removed = '[redacted]'
const onlyVariables = /^(?:\s*(?:basic|bearer|token)?\s*\{\{[^{}]+\}\})+\s*$/i

/** "Bearer {{token}}" tells no secret. */
export const holdsOnlyVariables = (value: string): boolean => onlyVariables.test(value)

export const holdsSecretFormat = (text: string): boolean => text.search(secretFormats) >= 0

/** A text for people, without the secrets that can be told from other words. */
export const publicText = (text: string): string =>
  text
    .replace(secretFormats, removed)
    .replace(/\b([a-z][a-z\d+.-]{1,20}:\/\/)[^\s/?#@"'<>]+:[^\s/?#@"'<>]+@/gi, '$1')

/** Changes each member by the name that tells what it is: "API_KEY" for the value in { name: "API_KEY", value: "…" }. */
export function mapNamed(
  record: JsonObject,
  around: string,
  change: (member: unknown, name: string) => unknown,
): JsonObject {
  const secret = [record.name, record.key, around].find(
    (name): name is string => typeof name === 'string' && isSecretName(name),
  )
  return Object.fromEntries(
    Object.entries(record).map(([key, member]) => [key, change(member, (key === 'value' && secret) || key)]),
  )
}

type StandIn = (name: string, value: unknown) => string

/**
 * An example without secrets, at any depth.
 *
 * @param standIn what stands in place of a secret
 */
export function publicExample(value: unknown, standIn: StandIn, name = ''): unknown {
  if (Array.isArray(value)) return value.map((item) => publicExample(item, standIn, name))
  if (isRecord(value)) return mapNamed(value, name, (member, key) => publicExample(member, standIn, key))
  if (typeof value === 'number') return isSecretValue(name, value) ? standIn(name, value) : value
  if (typeof value !== 'string') return value
  return isSecretValue(name, value) && value && !holdsOnlyVariables(value)
    ? standIn(name, value)
    : publicText(value)
}

/** A request that is sent with this fails with a sentence that names what is missing. */
export const asReference = (name: string): string => `{{${name.replace(/[{}]/g, '')}}}`

/** What stands where a reader puts the secret: `<token>`, `YOUR_API_KEY`, `$API_KEY`, `sk-xxxx`, "eyJh...", "password". */
const placeholder = new RegExp(
  [
    '<[^<>]+>',
    '\\$\\{[^{}]+\\}|\\$\\w*(?:token|key|secret|password)',
    '(?:[a-z]{1,9}[-_]){0,3}[*x•]{3,}|[\\w-]{0,20}(?:\\.{3}|…)\\w{0,9}',
    'string|your[-_ ][a-z_ -]+|(?:[-_ ]?(?:your|the|access|refresh|api|auth|client|secret|token|password|key|here))+',
  ]
    .map((form) => `^["']?(?:(?:basic|bearer|token) )?(?:${form})["']?$`)
    .join('|'),
  'i',
)

/** Placeholders stay: they tell what belongs there. */
export const asRemoved = (_name: string, value: unknown): string =>
  typeof value === 'string' && placeholder.test(value) ? value : removed

/** The same for texts that are no JSON: elements and attributes of XML, pairs of name and value. */
export const publicMarkup = (text: string): string =>
  publicText(
    text
      .replace(/(<([\w:.-]+)[^<>]*>)([^<>]+)(?=<\/\2>)/g, (all, tag: string, name: string, value: string) =>
        isSecretValue(name, value) && !holdsOnlyVariables(value) ? tag + asRemoved(name, value) : all,
      )
      .replace(
        /(?<![\w.-])([\w.-]{1,80})(\s{0,9}[=:]\s{0,9})("[^"\n]*"|'[^'\n]*'|(?:(?:Basic|Bearer)\s)?[^\s"'&<>,;]+)(?=([ \t]+\w)?)/gi,
        (all, name: string, sign: string, value: string, more: string | undefined) => {
          // "Password: must have 8 characters"
          const isProse = more && sign.includes(':') && /^[a-z]+$/.test(value)
          return isSecretValue(name, value) && !isProse && !value.includes('{{')
            ? `${name}${sign}${asRemoved(name, value)}`
            : all
        },
      ),
  )
