import { isRecord, type JsonObject, recordOf, textOf } from '../../base/record'
import { uniqueName } from '../../base/unique-name'
import type { OpenApiDocument, Operation } from '../document'
import type { SourceAuth } from '../import/source-api'
import { signInWays } from '../reading/sign-in'
import { wholeOf } from '../reading/whole-document'

/**
 * An operation that asks for these proofs, and the document that says what they are. A way that the document knows already
 * is named and not described again; where it asks all its callers for them, nothing is said.
 */
export function withSignIn(
  document: OpenApiDocument,
  operation: Operation,
  proofs: readonly SourceAuth[],
): { document: OpenApiDocument; operation: Operation } {
  const whole = wholeOf(document)
  const schemes = recordOf(whole.components?.securitySchemes)
  const nameOf = ({ scheme }: SourceAuth) =>
    Object.keys(schemes).find((name) => proves(recordOf(schemes[name]), scheme))
  const isAsked = signInWays(whole, { operation }).some((way) =>
    proofs.every((proof) => way.some(({ name }) => name === nameOf(proof))),
  )
  if (proofs.length === 0 || isAsked) return { document, operation }
  const added: Record<string, JsonObject> = {}
  const requirement = proofs.map((proof) => {
    const known = nameOf(proof)
    const name =
      known ?? uniqueName(proof.name.replace(/[^\w.-]+/g, '_'), (other) => other in schemes || other in added)
    if (!known) added[name] = proof.scheme
    return [name, known ? [] : (proof.scopes ?? [])]
  })
  return {
    document: Object.keys(added).length > 0 ? withSchemes(document, added) : document,
    operation: { ...operation, security: [Object.fromEntries(requirement)] },
  }
}

/** Whether who signs in like this does what the document asks for: a token is a token, wherever it was handed out. */
function proves(asked: JsonObject, shown: JsonObject): boolean {
  const isBearer = ({ type, scheme }: JsonObject) =>
    type === 'oauth2' || type === 'openIdConnect' || /^bearer$/i.test(textOf(scheme))
  const spelling = ({ in: place, name }: JsonObject) =>
    place === 'header' ? textOf(name).toLowerCase() : textOf(name)
  if (shown.type === 'apiKey' || asked.type === 'apiKey')
    return shown.type === asked.type && shown.in === asked.in && spelling(shown) === spelling(asked)
  if (isBearer(shown)) return isBearer(asked)
  return textOf(shown.scheme).toLowerCase() === textOf(asked.scheme).toLowerCase()
}

function withSchemes(document: OpenApiDocument, added: Record<string, JsonObject>): OpenApiDocument {
  if (document.swagger === '2.0') {
    const old = Object.entries(added).map(([name, scheme]) => [name, schemeFor20(scheme)])
    return {
      ...document,
      securityDefinitions: { ...recordOf(document.securityDefinitions), ...Object.fromEntries(old) },
    }
  }
  const { components } = document
  return {
    ...document,
    components: { ...components, securitySchemes: { ...components?.securitySchemes, ...added } },
  }
}

const flowNames: Record<string, string> = {
  authorizationCode: 'accessCode',
  clientCredentials: 'application',
}

/** 2.0 knows passwords, keys and one flow of OAuth; all else is a key in its header. */
function schemeFor20({ type, scheme, flows, ...rest }: JsonObject): JsonObject {
  if (type === 'http' && scheme === 'basic') return { type: 'basic' }
  if (type === 'apiKey' && rest.in !== 'cookie') return { type, ...rest }
  const [flow, settings] = Object.entries(recordOf(flows))[0] ?? []
  if (flow && isRecord(settings)) return { type: 'oauth2', flow: flowNames[flow] ?? flow, ...settings }
  return { type: 'apiKey', in: 'header', name: type === 'apiKey' ? 'Cookie' : 'Authorization' }
}
