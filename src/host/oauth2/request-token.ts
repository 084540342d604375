import { isRecord, type JsonObject } from '../../base/record'
import { isWebPage } from '../../base/web-page'
import type { OAuth2Request } from '../../bridge/services/oauth2'
import type { OAuth2ExtraParameter, OAuth2Token } from '../../request/model/auth/auth-config'
import type { Routed } from '../../request/model/transport-options'
import { withinTime } from '../abort-signals'
import type { CredentialGuard } from '../network/credential-guard'
import { failureText } from '../network/failure-text'
import { openFetch } from '../network/open-fetch'
import { readText } from '../network/read-text'

const largestAnswer = 1024 * 1024

/** The page explains these by their names, and only when nothing else is said. */
const explained: readonly unknown[] = ['invalid_grant', 'invalid_client', 'invalid_scope']

/** A sign-in under way. */
export interface Flow {
  stopped: AbortSignal
  /** Watches over the client's secret, and over that of its user. */
  guard: CredentialGuard
}

/** Asks the token endpoint: `grant` says what for. */
export async function requestToken(
  config: Routed<OAuth2Request>,
  stage: 'token' | 'refresh',
  grant: Record<string, string | undefined>,
  { stopped, guard }: Flow,
): Promise<OAuth2Token> {
  const {
    clientId = '',
    clientSecret = '',
    clientAuthentication,
    tokenUrl = '',
    refreshUrl,
    timeoutMs,
  } = config
  const url = new URL((stage === 'refresh' && refreshUrl?.trim()) || tokenUrl)
  const headers = new Headers({ Accept: 'application/json' })
  const body = new URLSearchParams()
  const fields: Record<string, string | undefined> = { ...grant }
  // Without a secret there is nothing to prove: such a client only says its name.
  if (clientAuthentication === 'basic' && clientSecret) {
    const credentials = [clientId, clientSecret].map(encodeURIComponent).join(':')
    headers.set('Authorization', `Basic ${Buffer.from(credentials).toString('base64')}`)
  } else Object.assign(fields, { client_id: clientId, client_secret: clientSecret })
  for (const [name, value] of Object.entries(fields)) if (value) body.set(name, value)
  for (const { name, value, in: place } of extraParameters(config, stage)) {
    if (place === 'header') headers.set(name, value)
    else (place === 'query' ? url.searchParams : body).set(name, value)
  }

  const header = [...headers].map(([key, value]) => ({ key, value }))
  await guard.letPass({ url: url.href, header, text: String(body) })
  const signal = timeoutMs ? withinTime(stopped, timeoutMs) : stopped
  const way = await openFetch(url, config.network)
  try {
    // A redirect would carry the secrets to another address.
    const response = await way.fetch(url, { method: 'POST', headers, body, signal, redirect: 'manual' })
    return tokenFrom(fieldsOf(await readText(response, largestAnswer)), response.status)
  } catch (error) {
    if (stopped.aborted) throw stopped.reason
    if (signal.aborted) throw new Error(`Token request failed: it timed out after ${timeoutMs} ms.`)
    throw error instanceof Refusal ? error : new Error(`Token request failed: ${failureText(error)}`)
  } finally {
    way.close()
  }
}

export const extraParameters = (
  { extraParameters = [] }: OAuth2Request,
  stage: OAuth2ExtraParameter['stage'],
): OAuth2ExtraParameter[] => extraParameters.filter((entry) => entry.stage === stage && entry.name)

class Refusal extends Error {}

/** Some servers answer in the form of an address's query. */
function fieldsOf(text: string): JsonObject {
  try {
    const answer: unknown = JSON.parse(text)
    return isRecord(answer) ? answer : {}
  } catch {
    if (isWebPage(text)) return { error: 'a web page came back in place of a token' }
    return Object.fromEntries(new URLSearchParams(text))
  }
}

/** A token as a server gives it, from its endpoint or in the address of a callback. */
export function tokenFrom(fields: JsonObject, status?: number): OAuth2Token {
  const text = (name: string) => (typeof fields[name] === 'string' && fields[name] ? fields[name] : undefined)
  const accessToken = text('access_token')
  if (!accessToken) {
    const { error } = fields
    const reason = explained.includes(error)
      ? error
      : (text('error_description') ?? text('error') ?? `HTTP ${status}`)
    throw new Refusal(`Token request failed: ${reason}`)
  }
  const type = text('token_type')
  const lifetime = Number(fields.expires_in)
  return {
    accessToken,
    // It becomes the word before the token, of which many servers know one spelling only.
    ...(type && { tokenType: /^bearer$/i.test(type) ? 'Bearer' : type }),
    ...(text('refresh_token') && { refreshToken: text('refresh_token') }),
    ...(lifetime > 0 && { expiresAt: Date.now() + lifetime * 1000 }),
    ...(text('scope') && { scope: text('scope') }),
  }
}
