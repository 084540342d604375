import { mapTexts } from '../../base/map-texts'
import { isPlainWord } from '../../base/plain-word'
import { isRecord, textOf } from '../../base/record'
import { isPasswordName, isSecretValue } from '../../base/secret-name'
import { tryJson } from '../../base/try-json'
import { isApiKey } from './credentials'
import { isNamedKey } from './made-up'
import { isOpen } from './open-value'
import { secretsWithin } from './secrets-within'
import { isFoundElsewhere } from './without-secrets'

interface Message {
  url?: string
  headers: Record<string, string | string[]>
  body?: string
}

/** What lets somebody in is short, and a screen waits for this. */
const longestRead = 50_000

/** They say what is sent, to whom and for what, in whatever letters. */
const telling =
  /^(?:accept|access-control|age$|alt-svc|baggage|cache|connection|content|date|etag|expires|host|idempotency|if-|keep-alive|last-modified|link|location|origin|range|referer|sec-|server|strict|trace|user-agent|vary|via|x-(?:amzn?-)?(?:request|trace|correlation)|x-forwarded|x-ratelimit)|-id$/i

/** An address that is asked to let somebody in. */
const signsIn =
  /[/.](?:(?:api-?)?keys?|auth|oauth2?|log-?in|sign-?(?:in|up)|sessions?|tokens?|credentials|2fa|mfa|t?otp|(?:backup|recovery)-?codes)(?![a-z])/i

/** "refresh" and "codes" are names like others, but not in the answer to a sign-in, nor beside a token. */
function handedOut(answer: unknown, isSignIn: boolean): string[] {
  if (Array.isArray(answer)) return answer.flatMap((item) => handedOut(item, isSignIn))
  if (!isRecord(answer)) return []
  const members = Object.entries(answer)
  const isLetIn =
    isSignIn || members.some(([name, value]) => isSecretValue(name, value) && !isOpen(textOf(value)))
  return members.flatMap(([name, value]) => {
    const texts = [value].flat().filter((each) => typeof each === 'string')
    if (texts.length === 0) return handedOut(value, isSignIn)
    return isLetIn && texts.some((text) => isNamedKey(name, text)) ? texts : []
  })
}

/** Who signs in with words has typed them where a password goes: in JSON, or in a form. */
function typedAsSecret(body: unknown): string[] {
  const found: string[] = []
  const isForm = typeof body === 'string' && /^[\w.[\]%-]+=[^\s<>]*$/.test(body)
  mapTexts(isForm ? Object.fromEntries(new URLSearchParams(body)) : body, (text, name) => {
    if (isPasswordName(name) && isSecretValue(name, text) && !isOpen(text)) found.push(text)
    return text
  })
  return found
}

/**
 * What was sent to be let in, and what a server has handed out for that: cookies, tokens, and whatever a header says that
 * could be no word.
 */
export function credentialsOf(sent: Message | null, answer: Message | null): string[] {
  const found = new Set<string>()
  for (const message of [sent, answer]) {
    if (!message) continue
    const { url, headers, body = '' } = message
    const read = body.length > longestRead ? '' : (tryJson(body) ?? body)
    // An answer that is nothing but a key.
    const text = typeof read === 'string' ? read.trim() : ''
    const whole = message === answer && !/[\s<>]/.test(text) && !isPlainWord(text) ? [text] : []
    const given =
      message === answer ? handedOut(read, signsIn.test(sent?.url?.replace(/\?.*/s, '') ?? '')) : []
    const secrets = [...secretsWithin({ url, headers, body: read }), ...whole, ...given]
    for (const secret of secrets) found.add(secret)
  }
  const typed = sent?.body ?? ''
  const keys = typed.length > longestRead ? [] : typedAsSecret(tryJson(typed) ?? typed)
  for (const [name, value] of Object.entries(sent?.headers ?? {})) {
    for (const each of [value].flat()) {
      const text = textOf(each).trim()
      if (isApiKey(name, text)) keys.push(text.replace(/^(?:basic|bearer|token) +/i, ''))
      else if (!telling.test(name) && !isPlainWord(text)) found.add(text)
    }
  }
  // Under the name of a key, a word is one as well.
  return [...new Set([...[...found].filter(isFoundElsewhere), ...keys])].filter(({ length }) => length < 4000)
}
