import { isSecretName } from '../../../base/secret-name'
import { isApiKey } from '../../../openapi/secrets/credentials'
import { writtenValue } from '../written-value'
import type { ReportHeaders, ReportStep, ScenarioReport } from './scenario-report'

/** What stands where a report had a secret. */
export const mask = '••••••'

const sensitiveHeaders: ReadonlySet<string> = new Set([
  'authorization',
  'proxy-authorization',
  'cookie',
  'set-cookie',
  'x-api-key',
  'api-key',
  'x-auth-token',
  'x-access-token',
  'access-token',
  'refresh-token',
])

/** Wider than elsewhere: a report goes to people who were not there. */
const isSensitiveVariable = (name: string): boolean =>
  isSecretName(name) || /passwd|pwd|auth|credential/i.test(name)

/** A header's value as a report shows it: of a credential only the scheme. */
export function redactSensitiveHeaders(name: string, value: unknown): string {
  const text = Array.isArray(value) ? value.join() : writtenValue(value)
  const isSensitive = sensitiveHeaders.has(name.trim().toLowerCase()) || isApiKey(name, text)
  if (!isSensitive) return text
  const [, scheme] = /^\s*(bearer|basic|digest)\s/i.exec(text) ?? []
  return scheme ? `${scheme} ${mask}` : mask
}

export const maskSensitiveVariables = <Value>(
  variables: Record<string, Value>,
): Record<string, Value | string> =>
  mapMembers(variables, (value, name) => (isSensitiveVariable(name) ? mask : value))

/** An address without the keys in its query and the password before its host. */
export const maskAddress = (url: string): string =>
  url
    .replace(/^([a-z][a-z\d+.-]*:\/\/)[^/?#]*@/i, `$1${mask}@`)
    .replace(/([?&])([^=&#]+)=([^&#]*)/g, (pair, sign: string, name: string, value: string) =>
      isApiKey(decoded(name), value) ? `${sign}${name}=${mask}` : pair,
    )

/** The report as it may be kept and shown. Bodies, errors and the names of checks stay as they are. */
export function maskReport(report: ScenarioReport): ScenarioReport {
  return { ...report, variables: maskSensitiveVariables(report.variables), steps: report.steps.map(maskStep) }
}

function maskStep(step: ReportStep): ReportStep {
  const { request, response, extracted, variablesAfter, assertions } = step
  const { url, target } = request ?? {}
  return {
    ...step,
    ...(request && {
      request: {
        ...request,
        ...(url !== undefined && { url: maskAddress(url) }),
        ...(target !== undefined && { target: maskAddress(target) }),
        ...maskedHeaders(request.headers),
      },
    }),
    ...(response && { response: { ...response, ...maskedHeaders(response.headers) } }),
    ...(extracted && { extracted: maskSensitiveVariables(extracted) }),
    ...(variablesAfter && { variablesAfter: maskSensitiveVariables(variablesAfter) }),
    ...(assertions && { assertions: assertions.map(maskEvidence) }),
  }
}

const maskedHeaders = (headers: ReportHeaders | undefined) =>
  headers && { headers: mapMembers(headers, (value, name) => redactSensitiveHeaders(name, value)) }

/** A header that was compared stands in the evidence, too. */
function maskEvidence<Assertion extends NonNullable<ReportStep['assertions']>[number]>(
  assertion: Assertion,
): Assertion {
  const { evidence } = assertion
  if (evidence?.kind !== 'header' || !evidence.path) return assertion
  const masked = (value: unknown) =>
    typeof value === 'string' ? redactSensitiveHeaders(evidence.path!, value) : value
  return {
    ...assertion,
    evidence: { ...evidence, expected: masked(evidence.expected), actual: masked(evidence.actual) },
  }
}

const mapMembers = <Value, Result>(
  members: Record<string, Value>,
  change: (value: Value, name: string) => Result,
): Record<string, Result> =>
  Object.fromEntries(Object.entries(members).map(([name, value]) => [name, change(value, name)]))

function decoded(name: string): string {
  try {
    return decodeURIComponent(name)
  } catch {
    return name
  }
}
