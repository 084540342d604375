import type { EnvironmentProfile, Variable } from '../../request/model/variables'

interface Environments {
  servers: EnvironmentProfile[]
  variables: Variable[]
}

export const namesBaseUrl = (name: string): boolean => name === 'baseUrl' || name === 'base_url'

const baseUrlOf = ({ variables }: Environments, environmentId: string): Variable | undefined =>
  variables.find(
    ({ name, enabled, scope, serverId }) =>
      serverId === environmentId && scope === 'environment' && enabled && namesBaseUrl(name.trim()),
  )

/**
 * An environment that came as a file has its address twice: as its own and as a variable. Whoever changes one of them,
 * be it a script, means both. Undefined where nothing has to follow.
 */
export function withOneBaseUrl(now: Environments, before: Environments): Partial<Environments> | undefined {
  if (now.servers === before.servers && now.variables === before.variables) return undefined
  for (const { id, url } of now.servers) {
    const variable = baseUrlOf(now, id)
    const old = before.servers.find((server) => server.id === id)
    if (!variable || variable.value === url || !old || baseUrlOf(before, id)?.value !== old.url) continue
    return old.url === url
      ? { servers: now.servers.map((each) => (each.id === id ? { ...each, url: variable.value } : each)) }
      : { variables: now.variables.map((each) => (each === variable ? { ...each, value: url } : each)) }
  }
  return undefined
}
