import { knownSecrets } from '../../../base/known-secrets'
import { isRecord } from '../../../base/record'
import { isSecretName, isSecretValue } from '../../../base/secret-name'
import { atOnce, mapInSteps, type Steps } from '../../../base/steps'
import { isApiKey } from '../../../openapi/secrets/credentials'
import { secretsWithin } from '../../../openapi/secrets/secrets-within'
import { withoutSecrets } from '../../../openapi/secrets/without-secrets'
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
  const isSensitive =
    sensitiveHeaders.has(name.trim().toLowerCase()) || isSecretValue(name, text) || isApiKey(name, text)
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

/** What a run gives away as secret: its variables, and what was sent and answered. */
export function* secretsOfReport({ steps, ...others }: ScenarioReport): Steps<string[]> {
  const seen = new Set<string>()
  return (yield* mapInSteps([others, ...steps], (part) => secretsWithin(part, seen))).flat()
}

/**
 * The report as it may be kept and shown. What one place tells to be a secret stands in no other, either: a token that a
 * login has answered is part of the check that failed, of an address and of the next answer.
 *
 * @param secrets those of the report, and what the user has typed and must not be found again
 */
export function* openReport(report: ScenarioReport, secrets: Iterable<string>): Steps<ScenarioReport> {
  const known = knownSecrets(secrets)
  /** Answers repeat themselves. */
  const opened = new Map<string, string>()
  const openText = (text: string): string => {
    const open = opened.get(text) ?? withoutSecrets(text, known, () => mask)
    opened.set(text, open)
    return open
  }
  const open = (value: unknown): unknown => {
    if (typeof value === 'string') return openText(value)
    if (Array.isArray(value)) return mapItems(value, open)
    return isRecord(value) ? mapMembers(value, open) : value
  }
  const { steps, ...others } = report
  const variables = maskSensitiveVariables(report.variables)
  return {
    ...(open({ ...others, variables }) as ScenarioReport),
    steps: yield* mapInSteps(steps, (step) => open(maskStep(step)) as ReportStep),
  }
}

/** For who has nobody waiting. */
export const maskReport = (report: ScenarioReport, secrets: readonly string[] = []): ScenarioReport =>
  atOnce(openReport(report, [...atOnce(secretsOfReport(report)), ...secrets]))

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
  if (typeof value === 'string' || typeof value === 'number') {
    return value !== '' && (isSecretValue(name, value) || isPin(name, value)) ? mask : value
  }
  if (Array.isArray(value)) return mapItems(value, (item) => withoutNamed(item, name))
  return isRecord(value) ? mapMembers(value, withoutNamed) : value
}

/** Too short to be found anywhere else. */
const isPin = (name: string, value: unknown): boolean =>
  /(?:^|[-_. ])(?:pin|otp|cvv|cvc)$/i.test(name) && /^\d{3,8}$/.test(String(value))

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

/** The same object where nothing changes: a report is long, and little in it is secret. */
function mapMembers<Value, Result>(
  members: Record<string, Value>,
  change: (value: Value, name: string) => Result,
): Record<string, Value | Result> {
  const changed: [string, Result][] = []
  for (const name of Object.keys(members)) {
    const after = change(members[name]!, name)
    if (!Object.is(after, members[name])) changed.push([name, after])
  }
  return changed.length > 0 ? { ...members, ...Object.fromEntries(changed) } : members
}

function mapItems(items: unknown[], change: (item: unknown) => unknown): unknown[] {
  const after = items.map(change)
  return after.some((item, index) => !Object.is(item, items[index])) ? after : items
}

function decoded(name: string): string {
  try {
    return decodeURIComponent(name)
  } catch {
    return name
  }
}
