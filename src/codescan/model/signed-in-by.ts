import { listOf, recordOf, textOf } from '../../base/record'
import { uniqueName } from '../../base/unique-name'
import { ownMember } from '../../openapi/document'
import type { ScanOperation, SecurityNeed, SecurityScheme } from './records'

/** What each kind is called in most documents. */
function nameOf({ type, scheme, in: place }: SecurityScheme): string {
  if (type === 'http') return `${String(scheme).toLowerCase()}Auth`
  if (type === 'mutualTLS') return type
  return place === 'cookie' ? 'cookieAuth' : 'apiKey'
}

/** How callers send it; what else a scheme says is for people. */
const sentAs = (scheme: unknown): string => {
  const { type, scheme: kind, in: place, name } = recordOf(scheme)
  return [type, kind, place, name].join(' ').toLowerCase()
}

/** `Token <key>`: a service may take several kinds in one header. */
const prefixIn = (scheme: unknown): string | undefined =>
  /^\W*([\w-]+) +[<{]/.exec(textOf(recordOf(scheme).description) ?? '')?.[1]

/** One that says less may be the same. */
function isSameScheme(one: unknown, other: unknown): boolean {
  const [prefix, own] = [prefixIn(one), prefixIn(other)]
  return sentAs(one) === sentAs(other) && (!prefix || !own || prefix === own)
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
    const same = Object.keys(all).find((name) => isSameScheme(all[name], scheme))
    if (same) {
      const own = recordOf(all[same])
      // What nobody has described yet is described for all.
      if (scheme.description && !own.description) all[same] = added[same] = { ...scheme, ...own }
      return same
    }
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
