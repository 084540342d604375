import { isSecretName, isSecretValue, looksRandom } from '../../base/secret-name'

// "key" and "appid" name many things, but a request proves with them who sends it.

const keyName =
  /^(?:key|sig|signature|code|jwt|auth|appid|app[-_]id)$|[-_](?:key|sig|signature|auth)$|(?:access|app|auth|client|consumer|private|subscription)key$/i
const harmless = /(?:idempotency|sort|partition|primary|object|cache)[-_]?key/i

/** These go with a request without saying who sends it. */
const anonymous = /(?:csrf|xsrf|device|push)[-_]?tokens?/i

/** Whether whoever knows the value under this name may use the API. */
export const isApiKey = (name: string, value: string): boolean =>
  isCredential(name, value) && !anonymous.test(name)

/** Whether the value under this name must not get into a document. */
export const isCredential = (name: string, value: string): boolean =>
  isSecretName(name) ? isSecretValue(name, value) : keyName.test(name) && !harmless.test(name)

/** The same where harmless values are to be kept: what nobody could remember lets its sender in. */
export const letsIn = (name: string, value: unknown): boolean =>
  isSecretValue(name, value) || (looksRandom(value) && isCredential(name, String(value)))

/** What a sign-in of whatever kind may show of itself. */
export const openSignInFields = [
  'username',
  'realm',
  'algorithm',
  'signatureMethod',
  'version',
  'addParamsToHeader',
  'includeBodyHash',
  'isSecretBase64Encoded',
  'headerPrefix',
  'queryParamKey',
  'addTokenTo',
  'includePayloadHash',
  'region',
  'service',
  'addAuthDataToQuery',
  'domain',
  'workstation',
  'alg',
  'maxBodySize',
]
