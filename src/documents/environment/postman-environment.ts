import { newId } from '../../base/id'
import { knownSecrets } from '../../base/known-secrets'
import { isRecord } from '../../base/record'
import { isSecretName } from '../../base/secret-name'
import { secretValues } from '../../request/model/secret-variables'
import { environmentUrl } from '../../request/model/server-rows'
import { type EnvironmentProfile, isSecretVariable, type Variable } from '../../request/model/variables'
import { namesBaseUrl } from '../variables/one-base-url'

export const largestEnvironmentFile = 2_097_152
const mostValues = 2000
const longestName = 200

/** An address that may be shown: without user name and password. */
export function isOpenUrl(text: string): boolean {
  const url = environmentUrl(text) ?? text
  if (!URL.canParse(url)) return false
  const { protocol, username, password } = new URL(url)
  return /^https?:$/.test(protocol) && !username && !password
}

/**
 * The text of a Postman environment file. Secrets stay out of it.
 *
 * @param signingIn the names of variables that sign-ins fill in
 */
export function exportPostmanEnvironment(
  environment: EnvironmentProfile,
  variables: readonly Variable[],
  signingIn?: ReadonlySet<string>,
): string {
  const secrets = knownSecrets(secretValues(variables, signingIn))
  const own = variables.filter(
    ({ name, scope, serverId }) => name.trim() && scope === 'environment' && serverId === environment.id,
  )
  const values = own.map((variable) => {
    const isSecret = isSecretVariable(variable) || secrets.foundIn(variable.value).length > 0
    return {
      key: variable.name,
      value: isSecret ? '' : variable.value,
      enabled: variable.enabled,
      type: isSecret ? 'secret' : 'default',
    }
  })
  if (!own.some(({ name }) => namesBaseUrl(name)) && isOpenUrl(environment.url)) {
    values.push({ key: 'baseUrl', value: environment.url, enabled: true, type: 'default' })
  }
  return JSON.stringify({ name: environment.name, _postman_variable_scope: 'environment', values }, null, 2)
}

export const isPostmanEnvironment = (text: string): boolean =>
  /^\s*\{/.test(text) && /"_postman_variable_scope"\s*:\s*"environment"/.test(text)

/** A new environment with its variables; fails for anything but a sound environment file. */
export function parsePostmanEnvironment(text: string): {
  environment: EnvironmentProfile
  variables: Variable[]
} {
  const file: unknown = text.length <= largestEnvironmentFile ? JSON.parse(text) : undefined
  if (!isRecord(file) || file._postman_variable_scope !== 'environment')
    throw new Error('No environment file.')
  const { name, values } = file
  if (!Array.isArray(values) || values.length > mostValues) throw new Error('No usable list of values.')

  const id = newId()
  const names = new Set<string>()
  // The program that writes these files leaves its last row without anything.
  const isFilled = (entry: unknown) => !isRecord(entry) || Boolean(entry.key || entry.value)
  const variables = values.filter(isFilled).map((entry: unknown): Variable => {
    if (!isRecord(entry)) throw new Error('Every value needs a name.')
    const key = typeof entry.key === 'string' ? entry.key.trim() : ''
    const { type } = entry
    const value = entry.value ?? ''
    const enabled = entry.enabled !== false
    // Disabled namesakes are alternatives that the user keeps.
    if (enabled && key && names.has(key)) throw new Error(`${key} has several values.`)
    if (enabled) names.add(key)
    if (!['string', 'number', 'boolean'].includes(typeof value))
      throw new Error(`The value of ${key} is no text.`)
    return {
      id: newId(),
      name: key,
      value: String(value),
      scope: 'environment',
      serverId: id,
      enabled,
      secret: type === 'secret' || isSecretName(key),
    }
  })
  const url = variables.find(
    (variable) =>
      variable.enabled && !variable.secret && namesBaseUrl(variable.name) && isOpenUrl(variable.value),
  )
  return {
    environment: {
      id,
      name: typeof name === 'string' ? name.slice(0, longestName) : 'Postman',
      url: url?.value ?? '',
    },
    variables,
  }
}
