import { isRecord, type JsonObject, textOf } from '../../base/record'
import { type OpenApiDocument, type Operation, ownMember } from '../../openapi/document'
import { followLocalRef } from './local-reference'

/** One thing that a caller has to show, such as a token. */
export interface Credential {
  /** What kind of thing, in the viewer's English. */
  kind: string
  /** Where it goes, or what it has to allow. */
  details: string[]
}

/** How an operation may be called: any one of the entries will do. One without credentials means: by anybody. */
export function signInChoices(operation: Operation, document: OpenApiDocument): Credential[][] {
  const choices: unknown = operation.security ?? document.security
  const schemes = document.components?.securitySchemes
  return (Array.isArray(choices) ? choices : []).filter(isRecord).map((choice) =>
    Object.entries(choice).map(([name, scopes]) => {
      const scheme = followLocalRef(document, ownMember(schemes, name))
      const { kind, details } = isRecord(scheme) ? describeScheme(scheme) : { kind: name, details: [] }
      return { kind, details: [...details, ...(Array.isArray(scopes) ? scopes : [])].map(String) }
    }),
  )
}

function describeScheme(scheme: JsonObject): Credential {
  switch (scheme.type) {
    case 'apiKey':
      return { kind: 'API key', details: [`${textOf(scheme.in)}: ${textOf(scheme.name)}`] }
    case 'oauth2':
      return { kind: 'OAuth 2.0', details: [] }
    case 'openIdConnect':
      return { kind: 'OpenID Connect', details: [] }
    case 'mutualTLS':
      return { kind: 'Client certificate', details: [] }
  }
  const method = textOf(scheme.scheme).toLowerCase()
  if (method === 'bearer') return { kind: 'Bearer token', details: [] }
  if (method === 'basic') return { kind: 'Basic auth', details: [] }
  return { kind: 'HTTP', details: [method] }
}
