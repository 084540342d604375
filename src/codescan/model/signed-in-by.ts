import { canonicalJson } from '../../base/canonical-json'
import { recordOf } from '../../base/record'
import { uniqueName } from '../../base/unique-name'
import type { ScanOperation, SecurityScheme } from './records'

/** What each kind is called in most documents. */
const nameOf = ({ type, scheme, in: place }: SecurityScheme): string =>
  type === 'http' ? `${String(scheme).toLowerCase()}Auth` : place === 'cookie' ? 'cookieAuth' : 'apiKey'

/**
 * An operation that is called with one of these.
 *
 * @param known the ways to sign in that the project has, by their names: the same one isn't defined twice
 */
export function signedInBy(
  operation: ScanOperation,
  schemes: readonly SecurityScheme[],
  known: unknown,
): ScanOperation {
  const all = { ...recordOf(known) }
  const added: Record<string, SecurityScheme> = {}
  const security = schemes.map((scheme) => {
    if (!scheme.type) return {}
    const isSame = (one: unknown) =>
      canonicalJson({ ...recordOf(one), description: undefined }) === canonicalJson(scheme)
    const same = Object.keys(all).find((name) => isSame(all[name]))
    const name = same ?? uniqueName(nameOf(scheme), (one) => Object.hasOwn(all, one), '')
    if (!same) all[name] = added[name] = scheme
    return { [name]: [] }
  })
  const { securitySchemes: _, ...rest } = operation
  return { ...rest, security, ...(Object.keys(added).length > 0 && { securitySchemes: added }) }
}
