import { namesInBraces } from '../../base/names-in-braces'
import { openingAuth, storeSignIn } from '../../debugger/session/keep-auth'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { i18n } from '../../locales/i18n'
import type { OpenApiDocument } from '../../openapi/document'
import { parseOperationRef } from '../../openapi/operation-ref'
import { findOperation } from '../../openapi/reading/operations'
import { applyBrowserAuth } from '../../request/model/auth/apply-browser-auth'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import { browserAuthKinds } from '../../request/model/auth/capability-table'
import { sentAuth } from '../../request/model/auth/documented-auth'
import { secretsOfAuth } from '../../request/model/auth/secrets-of-auth'
import { fillAnyJson } from '../../request/model/fill-json'
import { environmentsFor } from '../../request/model/server-rows'
import {
  homeOfDocument,
  substituteVariables,
  variableHome,
  variablesForServer,
} from '../../request/model/variables'
import { refreshExpiringOAuth2Token } from '../../request/refresh-token'
import { type ScenarioDefinition, type ScenarioStep, stepRef } from '../../scenario/model/plan/scenario-plan'
import { takesSignIn } from '../../scenario/model/run/step-sign-in'

/**
 * How each step of a plan signs in: as the same request does in Test, with the credentials that the user has entered
 * there. A step that signs in by itself, or wants to be refused, has none.
 */
export async function signInsOf(
  plan: ScenarioDefinition,
  document: OpenApiDocument,
  documentId: string,
  serverUrl = '',
) {
  const all = useVariablesStore.getState()
  const { servers, activeServerId } = environmentsFor(documentId, all)
  const home = variableHome(documentId, [activeServerId], servers)
  const variables = variablesForServer(all.variables, home, homeOfDocument(documentId))
  const context = { variables, baseUrl: serverUrl, t: i18n.t }

  async function signInOf(step: ScenarioStep): Promise<AuthConfig | null> {
    const place = parseOperationRef(stepRef(step))
    const found = place && findOperation(document, place)
    if (!found) return null
    const target = { documentId, ...place }
    const parsed = { doc: document, op: found.operation }
    const auth = sentAuth(openingAuth(target, parsed))
    if ((auth.type === 'none' && !auth.keys) || !takesSignIn(step, auth)) return null
    const fresh = await refreshExpiringOAuth2Token(auth, context)
    if (fresh !== auth) storeSignIn(target, fresh)
    return filled(fresh)
  }

  /** Nobody at the host knows the variables of the user's environment. */
  function filled({ others: _, oauth2: __, oauth2Tokens: ___, ...auth }: AuthConfig): AuthConfig {
    const fill = (fields: object) =>
      Object.fromEntries(
        Object.entries(fields).map(([name, value]) => {
          if (typeof value !== 'string' || namesInBraces(value).length === 0) return [name, value]
          const isJson = /^\s*\{(?!\{)/.test(value)
          return [
            name,
            substituteVariables(value, variables, serverUrl, undefined, isJson ? fillAnyJson : undefined),
          ]
        }),
      )
    return {
      ...auth,
      ...fill(auth),
      ...(auth.parameters && { parameters: fill(auth.parameters) }),
      ...(auth.keys && {
        keys: Object.fromEntries(Object.entries(auth.keys).map(([name, key]) => [name, filled(key)])),
      }),
    } as AuthConfig
  }

  const signIns: (AuthConfig | null)[] = []
  for (const step of plan.steps) signIns.push(await signInOf(step))
  return {
    signIns,
    secrets: signIns.flatMap((auth) => (auth ? [...secretsOfAuth(auth), ...proofOf(auth)] : [])),
  }
}

/** What stands in the request itself: a name and a password go out as one text. */
function proofOf(auth: AuthConfig): string[] {
  const header: Record<string, string> = {}
  if (browserAuthKinds.has(auth.type)) applyBrowserAuth(auth, header, {}, i18n.t)
  return Object.values(header)
}
