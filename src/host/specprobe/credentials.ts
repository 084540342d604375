import { textOf } from '../../base/record'
import type { OpenApiDocument } from '../../openapi/document'
import type { PlacedOperation } from '../../openapi/reading/operations'
import { signInWays } from '../../openapi/reading/sign-in'
import type { SnippetSecurity } from '../../snippets/request'

/** Begins the names of all variables that a document may ask for: it must not choose any other. */
const prefix = 'SPECPROBE_'

/** "apiKey" as SPECPROBE_API_KEY. */
const variableFor = (scheme: string): string =>
  prefix +
  scheme
    .replace(/([a-z\d])([A-Z])/g, '$1_$2')
    .replace(/[^a-z\d]+/gi, '_')
    .toUpperCase()

/** What a test may show of its user: by the names of the schemes, and a token for all that take one. */
export interface Wallet {
  environment: Readonly<Record<string, string | undefined>>
  bearer?: string | undefined
}

export const secretsIn = ({ environment, bearer }: Wallet): string[] =>
  [bearer, ...Object.keys(environment).map((name) => name.startsWith(prefix) && environment[name])].filter(
    (value): value is string => Boolean(value),
  )

/** What a request shows to be let in, by the first of its ways for which there is everything; and else what is missing. */
export function credentialsFor(
  document: OpenApiDocument,
  placed: PlacedOperation,
  { environment, bearer }: Wallet,
): { shown: SnippetSecurity[]; missing: string[] } {
  const token: SnippetSecurity[] = bearer ? [{ name: '', type: 'http', scheme: 'bearer', value: bearer }] : []
  const ways = signInWays(document, placed).map((way) =>
    way.map(({ name, scheme }) => {
      const type = textOf(scheme.type)
      const kind = textOf(scheme.scheme).toLowerCase()
      const takesToken = ['oauth2', 'openIdConnect'].includes(type) || kind === 'bearer'
      const variable = variableFor(name)
      const given = environment[variable]?.trim() || (takesToken ? bearer : undefined)
      return {
        variable,
        given,
        scheme: { name, type, scheme: kind, in: textOf(scheme.in), paramName: textOf(scheme.name) },
      }
    }),
  )
  const way = ways.find((each) => each.length > 0 && each.every(({ given }) => given))
  if (!way) return { shown: token, missing: (ways[0] ?? []).map(({ variable }) => variable) }
  const shown = way.map(({ given = '', scheme }) => ({
    ...scheme,
    value: scheme.scheme === 'basic' ? Buffer.from(given).toString('base64') : given,
  }))
  const isTold = shown.some(({ type }) => type !== 'apiKey')
  return { shown: isTold ? shown : [...shown, ...token], missing: [] }
}
