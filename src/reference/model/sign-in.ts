import { isRecord, type JsonObject, recordOf, textOf } from '../../base/record'
import { type OpenApiDocument, ownMember } from '../../openapi/document'
import { signInWays } from '../../openapi/reading/sign-in'
import { follow } from '../../openapi/references/resolve-reference'
import type { ReferenceOperation } from './operations'

/** One thing that a caller has to show, such as a token. */
export interface Credential {
  /** By which the document knows it. */
  name: string
  /** What kind of thing, in the viewer's English. */
  kind: string
  /** Where it goes: "header: X-Api-Key". */
  place?: string
  /** What it has to allow. */
  scopes: Scope[]
  /** How it is written, in the viewer's English. */
  hint?: string
  /** Often the only word on where a key comes from. */
  description?: string
  addresses: SignInAddress[]
}

interface Scope {
  name: string
  meaning?: string
}

interface SignInAddress {
  /** In the viewer's English. */
  label: string
  url: string
  /** The way of OAuth 2.0 that begins there, such as "clientCredentials". */
  flow?: string
}

/** How an operation may be called: any one of the entries will do. One without credentials means: by anybody. */
export function signInChoices(
  { raw, isIncoming }: Pick<ReferenceOperation, 'raw' | 'isIncoming'>,
  document: OpenApiDocument,
): Credential[][] {
  // How to sign in to the API says nothing of how the API signs in.
  if (isIncoming && raw.security === undefined) return []
  return signInWays(document, { operation: raw }).map((way) =>
    way.map(({ name, scopes }) => credentialOf(document, name, scopes)),
  )
}

/** Whatever the document names as a way to sign in, with all that it can allow. */
export const allCredentials = (document: OpenApiDocument): Credential[] =>
  Object.keys(recordOf(document.components?.securitySchemes)).map((name) => credentialOf(document, name))

function credentialOf(document: OpenApiDocument, name: string, wanted?: string[]): Credential {
  const found = follow(ownMember(document.components?.securitySchemes, name), document)
  const scheme = recordOf(found)
  const flows = Object.entries(recordOf(scheme.flows)).map(([flow, it]) => [flow, recordOf(it)] as const)
  const meanings: JsonObject = Object.assign({}, ...flows.map(([, { scopes }]) => recordOf(scopes)))
  return {
    name,
    ...(isRecord(found) ? kindOf(scheme) : { kind: name }),
    scopes: (wanted ?? Object.keys(meanings)).map((scope) => ({
      name: scope,
      meaning: textOf(ownMember(meanings, scope)) || undefined,
    })),
    description: textOf(scheme.description).trim() || undefined,
    addresses: [
      ...flows.flatMap(([flow, addresses]) =>
        addressesOf(addresses).map((address) => ({ ...address, flow })),
      ),
      ...addressesOf(scheme),
    ],
  }
}

const addressLabels = {
  authorizationUrl: 'Authorization URL',
  deviceAuthorizationUrl: 'Authorization URL',
  tokenUrl: 'Token URL',
  refreshUrl: 'Refresh URL',
  openIdConnectUrl: 'Discovery URL',
}

const addressesOf = (holder: JsonObject): SignInAddress[] =>
  Object.entries(addressLabels).flatMap(([key, label]) => {
    const url = textOf(holder[key]).trim()
    return url ? [{ label, url }] : []
  })

const basicHint = 'Name and password, joined by a colon and encoded as Base64.'

function kindOf(scheme: JsonObject): Pick<Credential, 'kind' | 'place' | 'hint'> {
  switch (scheme.type) {
    case 'apiKey':
      return { kind: 'API key', place: `${textOf(scheme.in)}: ${textOf(scheme.name)}` }
    case 'oauth2':
      return { kind: 'OAuth 2.0' }
    case 'openIdConnect':
      return { kind: 'OpenID Connect' }
    case 'mutualTLS':
      return { kind: 'Client certificate' }
  }
  const method = textOf(scheme.scheme).toLowerCase()
  if (method === 'bearer') return { kind: 'Bearer token' }
  if (method === 'basic') return { kind: 'Basic auth', hint: basicHint }
  return { kind: 'HTTP', place: method }
}
