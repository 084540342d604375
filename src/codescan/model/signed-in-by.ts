import { listOf, recordOf } from '../../base/record'
import { uniqueName } from '../../base/unique-name'
import { ownMember } from '../../openapi/document'
import type { ScanOperation, SecurityNeed, SecurityScheme } from './records'

/** What each kind is called in most documents. */
const nameOf = ({ type, scheme, in: place }: SecurityScheme): string =>
  type === 'http' ? `${String(scheme).toLowerCase()}Auth` : place === 'cookie' ? 'cookieAuth' : 'apiKey'

/** How callers send it; what else a scheme says is for people. */
const sentAs = (scheme: unknown): string => {
  const { type, scheme: kind, in: place, name } = recordOf(scheme)
  return [type, kind, place, name].join(' ').toLowerCase()
}

/**
 * An operation that is called with one of these.
 *
 * @param known the ways to sign in that the project has, by their names: the same one isn't defined twice
 */
export function signedInBy(
  operation: ScanOperation,
  needs: readonly SecurityNeed[],
  known: unknown,
): ScanOperation {
  const all = { ...recordOf(known) }
  const added: Record<string, SecurityScheme> = {}
  const named = (scheme: SecurityScheme): string => {
    const same = Object.keys(all).find((name) => sentAs(all[name]) === sentAs(scheme))
    if (same) return same
    const name = uniqueName(nameOf(scheme), (one) => Object.hasOwn(all, one), '')
    all[name] = added[name] = scheme
    return name
  }
  const security = needs.map((need) =>
    Object.fromEntries([need].flat().flatMap((scheme) => (scheme.type ? [[named(scheme), []]] : []))),
  )
  const { securitySchemes: _, ...rest } = operation
  const signedIn = { ...rest, security, ...(Object.keys(added).length > 0 && { securitySchemes: added }) }
  return withoutCredentials(signedIn, all)
}

/** What signs callers in is no parameter beside that. */
export function withoutCredentials(operation: ScanOperation, schemes: unknown): ScanOperation {
  const used = listOf(operation.security).flatMap((need) => Object.keys(recordOf(need)))
  const sent = new Set(used.map((name) => sentAs(ownMember(schemes, name))))
  const parameters = operation.parameters.filter(
    ({ in: place, name }) => !sent.has(sentAs({ type: 'apiKey', in: place, name })),
  )
  return parameters.length === operation.parameters.length ? operation : { ...operation, parameters }
}
