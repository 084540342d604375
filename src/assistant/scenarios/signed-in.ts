import { readStoredAuth, signInKeyOf } from '../../documents/requests/auth-storage'
import { i18n } from '../../locales/i18n'
import type { OpenApiDocument } from '../../openapi/document'
import { parseOperationRef } from '../../openapi/operation-ref'
import { findOperation } from '../../openapi/reading/operations'
import { applyBrowserAuth } from '../../request/model/auth/apply-browser-auth'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import { documentedAuth, lacksCredentials } from '../../request/model/auth/documented-auth'
import { type ScenarioDefinition, type ScenarioStep, stepRef } from '../../scenario/model/plan/scenario-plan'

/** Those that a header or a parameter is enough for. */
const simpleKinds: readonly unknown[] = ['bearer', 'basic', 'apikey'] satisfies AuthConfig['type'][]

/**
 * The plan for one run, with the credentials that the user has entered for the document's requests. A step that signs
 * in by itself, or wants to be refused, stays as it is.
 */
export function signedIn(plan: ScenarioDefinition, document: OpenApiDocument, documentId: string) {
  const secrets = new Set<string>()

  function signIn(step: ScenarioStep): ScenarioStep {
    const place = parseOperationRef(stepRef(step))
    const found = place && findOperation(document, place)
    const described = found && documentedAuth(document, found.operation)
    const auth = described && readStoredAuth(signInKeyOf(documentId, described.scheme))
    if (!auth || !simpleKinds.includes(auth.type) || lacksCredentials(auth)) return step
    const { request, request: { values, assertions = [] } = {} } = step
    if (assertions.some((check) => check.assert === 'status' && check.value === 401)) return step

    const header: Record<string, string> = {}
    const query: Record<string, string> = {}
    applyBrowserAuth(auth, header, query, i18n.t)
    const own = Object.keys({ ...values?.header, ...values?.query }).map((name) => name.toLowerCase())
    if (Object.keys({ ...header, ...query }).some((name) => own.includes(name.toLowerCase()))) return step
    for (const secret of [auth.token, auth.password, auth.value, ...Object.values(header)])
      if (secret) secrets.add(secret)
    return {
      ...step,
      request: {
        ...request,
        values: {
          ...values,
          header: { ...values?.header, ...header },
          query: { ...values?.query, ...query },
        },
      },
    }
  }

  return { plan: { ...plan, steps: plan.steps.map(signIn) }, secrets: [...secrets] }
}
