import { isApiKey, isCredential } from '../secrets/credentials'
import type { FoundParameter } from './placed-request'
import type { Address } from './read-address'
import type { SourceAuth, SourceField, SourceRequest } from './source-api'

/** Set by whatever client sends the request, so no part of the API. */
const clientHeaders =
  /^(?:sec-.+|host|connection|content-length|accept-encoding|user-agent|upgrade-insecure-requests|dnt|priority|te|pragma|origin|referer|postman-token|cache-control)$/i

/** The document describes these by other means. */
const describedElsewhere = /^(?:accept|content-type)$/i

export const httpScheme = (scheme: string, more?: object): SourceAuth => ({
  name: `${scheme.toLowerCase()}Auth`,
  scheme: { type: 'http', scheme: scheme.toLowerCase(), ...more },
})

export const apiKeyScheme = (place: 'header' | 'query' | 'cookie', name: string): SourceAuth => ({
  name,
  scheme: { type: 'apiKey', in: place, name },
})

const sessionCookie = /sess|sid$|auth|token|jwt|login/i

/** Parts a request into what the document may show of it and the kinds of proof that it carries. */
export function readCredentials(
  { auth, headers, query }: SourceRequest,
  address: Address,
): { parameters: FoundParameter[]; proofs: SourceAuth[] } {
  const parameters: FoundParameter[] = []
  const proofs: SourceAuth[] = auth ? [auth] : []
  const prove = (proof: SourceAuth) => {
    if (!proofs.some(({ name }) => name === proof.name)) proofs.push(proof)
  }
  const add = (place: 'header' | 'query' | 'cookie', field: SourceField) => {
    const isSecret = place === 'cookie' || isCredential(field.name, field.value)
    if (
      place === 'cookie'
        ? sessionCookie.test(field.name)
        : isApiKey(field.name, field.value) && !field.disabled
    ) {
      prove(apiKeyScheme(place, field.name))
    } else parameters.push({ in: place, ...field, ...(isSecret && { value: '' }) })
  }
  if (address.hasUser) prove(httpScheme('basic'))
  for (const field of query) add('query', field)
  for (const field of headers) {
    const { name, value, disabled } = field
    if (!name || clientHeaders.test(name) || describedElsewhere.test(name)) continue
    // A list by preference is a browser's own; somebody who asks for a language names it.
    if (/^accept-language$/i.test(name) && value.includes(';q=')) continue
    if (/^(?:proxy-)?authorization$/i.test(name)) {
      if (!disabled && !/^proxy-/i.test(name)) prove(authorizationOf(value))
    } else if (/^cookie$/i.test(name)) {
      for (const pair of value.split(';')) {
        // Without a name it is all value.
        const cookie = /^\s*([^=]*?)\s*=/.exec(pair)?.[1]
        if (cookie && !disabled) add('cookie', { name: cookie, value: '' })
      }
    } else add('header', field)
  }
  return { parameters, proofs }
}

/** "Bearer …" and the like name a scheme; anything else is a key that lies in this header. */
function authorizationOf(value: string): SourceAuth {
  const scheme = /^\s*([\w-]+)\s+\S/.exec(value)?.[1]
  return scheme ? httpScheme(scheme) : apiKeyScheme('header', 'Authorization')
}
