import { isRecord } from '../../../base/record'
import { isSecretName, isSecretValue } from '../../../base/secret-name'
import { isApiKey } from '../../../openapi/secrets/credentials'
import { writtenValue } from '../written-value'
import type { ReportHeaders, ReportResponse, ReportStep, ScenarioReport } from './scenario-report'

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

/**
 * The report as it may be kept and shown: without what is called a secret, and without that anywhere else.
 *
 * @param secrets what the user has typed and must not be found again
 */
export function maskReport(report: ScenarioReport, secrets: readonly string[] = []): ScenarioReport {
  const { variables, steps } = report
  const known = [
    variables,
    ...steps.flatMap(({ variablesAfter = {}, extracted = {} }) => [variablesAfter, extracted]),
  ]
    .flatMap(Object.entries<string>)
    .filter(([name, value]) => isSecretValue(name, value))
    .map(([, value]) => value)
  const masked = { ...report, variables: maskSensitiveVariables(variables), steps: steps.map(maskStep) }
  return withoutValues(masked, [...secrets, ...known]) as ScenarioReport
}

/** A shorter one is only hidden where it stands alone: other texts would miss it. */
const shortest = 6

function withoutValues(value: unknown, secrets: readonly string[]): unknown {
  const alone = new Set(secrets.filter(Boolean))
  const long = [...alone].filter(({ length }) => length >= shortest)
  const forms = long.flatMap((secret) => [
    secret,
    JSON.stringify(secret).slice(1, -1),
    encodeURIComponent(secret),
  ])
  const pattern = new RegExp(
    [...new Set(forms)].map((form) => form.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')).join('|') || '(?!)',
    'g',
  )
  const hide = (inner: unknown): unknown => {
    if (typeof inner === 'string') return alone.has(inner) ? mask : inner.replace(pattern, mask)
    if (Array.isArray(inner)) return inner.map(hide)
    return isRecord(inner) ? mapMembers(inner, hide) : inner
  }
  return alone.size > 0 ? hide(value) : value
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
        ...maskedBody(request),
      },
    }),
    ...(response && { response: maskResponse(response) }),
    ...(extracted && { extracted: maskSensitiveVariables(extracted) }),
    ...(variablesAfter && { variablesAfter: maskSensitiveVariables(variablesAfter) }),
    ...(assertions && { assertions: assertions.map(maskEvidence) }),
  }
}

/** Its text says the same as its body, secrets included. */
function maskResponse({ text, ...response }: ReportResponse): ReportResponse {
  const body = response.body === undefined ? { text } : maskedBody(response)
  return { ...response, ...maskedHeaders(response.headers), ...body }
}

const maskedBody = ({ body }: { body?: unknown }) => body !== undefined && { body: withoutNamed(body) }

function withoutNamed(value: unknown, name = ''): unknown {
  if (typeof value === 'string') return value && isSecretValue(name, value) ? mask : value
  if (Array.isArray(value)) return value.map((item) => withoutNamed(item, name))
  return isRecord(value) ? mapMembers(value, withoutNamed) : value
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
