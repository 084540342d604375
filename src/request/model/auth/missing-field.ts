import type { AuthKind } from './auth-config'

const required: Partial<Record<AuthKind, readonly string[]>> = {
  bearer: ['token'],
  apikey: ['key', 'value'],
  digest: ['username'],
  ntlm: ['username'],
  hawk: ['authId', 'authKey'],
  aws4: ['accessKey', 'secretKey'],
  edgegrid: ['accessToken', 'clientToken', 'clientSecret'],
  oauth1: ['consumerKey'],
  asap: ['privateKey'],
}

/** The first field without which a request would go out unsigned, or as nobody: a server would only say 401. */
export function missingField(type: AuthKind, fields: object): string | undefined {
  const textOf = (name: string) => String((fields as Record<string, unknown>)[name] ?? '').trim()
  // Many take a key for the name, or a password alone.
  if (type === 'basic') return textOf('username') || textOf('password') ? undefined : 'username'
  const needed = [...(required[type] ?? [])]
  if (type === 'oauth1') needed.push(/^RSA/.test(textOf('signatureMethod')) ? 'privateKey' : 'consumerSecret')
  if (type === 'jwt') needed.push(/^[RPE]S/.test(textOf('algorithm')) ? 'privateKey' : 'secret')
  return needed.find((name) => !textOf(name))
}
