import type { AuthKind } from './auth-config'

const words = (text: string): string[] => text.split(' ')

/** What the engine that sends requests reads of each kind. More than the panel asks for: a stored record may hold it. */
export const AuthTypeCatalogue: Record<AuthKind, readonly string[]> = {
  none: [],
  bearer: words('token'),
  basic: words('username password'),
  apikey: words('key value in'),
  digest: words('username password realm algorithm nonce nonceCount clientNonce opaque qop'),
  oauth1: words(
    'consumerKey consumerSecret token tokenSecret signatureMethod privateKey callback verifier nonce timestamp version realm addParamsToHeader includeBodyHash',
  ),
  oauth2: words('accessToken tokenType addTokenTo headerPrefix'),
  jwt: words(
    'algorithm secret privateKey payload header isSecretBase64Encoded addTokenTo headerPrefix queryParamKey',
  ),
  hawk: words('authId authKey algorithm nonce timestamp extraData app delegation user includePayloadHash'),
  aws4: words('accessKey secretKey region service sessionToken addAuthDataToQuery'),
  ntlm: words('username password domain workstation'),
  asap: words('alg kid iss aud sub exp privateKey claims'),
  edgegrid: words('accessToken clientToken clientSecret baseURL maxBodySize headersToSign nonce timestamp'),
}
