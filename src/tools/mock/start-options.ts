/*
 * Turns the texts of the start form into the options of a mock. Blank fields are left out, and the
 * first invalid one throws a translated message, in the order port, latency, then statuses.
 */
import type { TFunction } from 'i18next'
import { readNumber, readPort } from '../../base/read-number'
import type { MockOptions } from '../../bridge/services/mock'

/** What the user typed to change the answer of a route. */
export interface OverrideDraft {
  status: string
  body: string
}

/**
 * Keyed like `MockableRoute.key`.
 */
export type OverrideDrafts = Readonly<Record<string, OverrideDraft>>

export interface MockForm {
  port: string
  basePath: string
  latencyMs: string
  overrides: OverrideDrafts
}

/** The form as the mock takes it. Fails in words for the first field that can't be. */
export function startOptions(form: MockForm, t: TFunction): MockOptions {
  const options: MockOptions = {}
  if (form.port.trim()) {
    options.port = readPort(form.port)
    if (options.port === undefined) throw new Error(t('mockServer.errPort'))
  }
  if (form.basePath.trim()) options.basePath = form.basePath.trim()
  if (form.latencyMs.trim()) {
    const latency = readNumber(form.latencyMs)
    // Negated as a whole so that NaN, which fails both comparisons, is refused too.
    if (!(latency >= 0 && latency <= 10_000)) throw new Error(t('mockServer.errLatency'))
    // Drops fractions: 250.7 becomes 250.
    options.latencyMs = Math.trunc(latency)
  }
  const overrides = Object.entries(form.overrides).flatMap(([route, draft]) => {
    const override = { ...statusOf(route, draft, t), ...bodyOf(draft) }
    // A draft with neither status nor body leaves no entry.
    return Object.keys(override).length > 0 ? [[route, override] as const] : []
  })
  if (overrides.length > 0) options.overrides = Object.fromEntries(overrides)
  return options
}

function statusOf(route: string, { status }: OverrideDraft, t: TFunction): { status?: number } {
  if (!status.trim()) return {}
  const wanted = readNumber(status)
  // Refuses fractions and NaN as well as numbers outside 100 to 599.
  if (!Number.isInteger(wanted) || wanted < 100 || wanted > 599) {
    throw new Error(t('mockServer.errStatus', { route }))
  }
  return { status: wanted }
}

function bodyOf({ body }: OverrideDraft): { body?: string; media?: string } {
  const text = body.trim()
  if (!text) return {}
  try {
    // Parsing decides the media type, and writing it again drops the spacing: `{ "a": 1 }` is sent
    // as `{"a":1}`. Text that doesn't parse stays as typed, only trimmed, and counts as plain
    // text.
    return { body: JSON.stringify(JSON.parse(text)), media: 'application/json' }
  } catch {
    return { body: text, media: 'text/plain; charset=utf-8' }
  }
}
