import { isRecord, type JsonObject, listOf, recordOf, textOf } from '../../base/record'
import { type OpenApiDocument, ownMember } from '../document'
import { dereference } from '../references/resolve-reference'
import type { DescribedOperation } from './operations'

/** Something that a caller has to show, such as a key or a token. */
export interface AskedCredential {
  /** By which the document knows it. */
  name: string
  /** What the document says of it; empty where it only has the name. */
  scheme: JsonObject
  /** What it has to allow. */
  scopes: string[]
}

/**
 * How an operation may be called: any one of the ways will do, and each asks for all of its credentials. A way that asks
 * for none is open to everybody. The first counts unless somebody chooses: one that a text in the request is enough for.
 */
export function signInWays(
  document: OpenApiDocument,
  { operation }: Pick<DescribedOperation, 'operation'>,
): AskedCredential[][] {
  const schemes = document.components?.securitySchemes
  const ways = listOf([operation.security, document.security].find(Array.isArray))
  return ways
    .filter(isRecord)
    .map((way) =>
      Object.entries(way).map(([name, scopes]) => ({
        name,
        scheme: recordOf(dereference(ownMember(schemes, name), document)),
        scopes: listOf(scopes).map(textOf),
      })),
    )
    .toSorted((one, other) => effortOf(one) - effortOf(other))
}

/** Where requests carry the document's own keys, whatever they are called: "header x-shop". */
export const keyPlaces = (document: OpenApiDocument): string[] =>
  Object.values(recordOf(document.components?.securitySchemes ?? document.securityDefinitions))
    .map((written) => recordOf(dereference(written, document)))
    .filter(({ name }) => textOf(name))
    .map((scheme) => `${textOf(scheme.in)} ${textOf(scheme.name).toLowerCase()}`)

/** Whether nobody has to sign in. */
export const isOpen = (ways: readonly AskedCredential[][]): boolean =>
  ways.length === 0 || ways.some((way) => way.length === 0)

function effortOf(way: readonly AskedCredential[]): number {
  if (way.length === 0) return 3
  const isKnown = way.every(({ scheme }) => ![undefined, 'mutualTLS'].includes(scheme.type as string))
  // Browsers send cookies of their own alone.
  return !isKnown ? 2 : way.some(({ scheme }) => scheme.in === 'cookie') ? 1 : 0
}
