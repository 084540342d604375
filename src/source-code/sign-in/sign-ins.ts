import { type SignIn, signIns } from '../program/contract'

// Ways to sign in, as found by words that programs in all languages share.

export const signInBy = (name: keyof typeof signIns): SignIn => ({ name, scheme: signIns[name] })
export const signInWithHeader = (header: string): SignIn => ({
  name: 'apiKey',
  scheme: { type: 'apiKey', in: 'header', name: header },
})
export const signInWithQuery = (parameter: string): SignIn => ({
  name: 'apiKey',
  scheme: { type: 'apiKey', in: 'query', name: parameter },
})
export const signInWithCookie = (cookie: string): SignIn => ({
  name: 'cookieAuth',
  scheme: { type: 'apiKey', in: 'cookie', name: cookie },
})

/** The first one counts most: programs call an API with it, while cookies may be for pages only. */
export const order: readonly string[] = ['bearerAuth', 'basicAuth', 'apiKey', 'cookieAuth']

export const strongest = (signIns: readonly SignIn[]): SignIn | undefined =>
  signIns.toSorted((one, other) => order.indexOf(one.name) - order.indexOf(other.name))[0]

/** `request.getHeader("X-Shop-Key")`, `Request.Headers["token"]`, `$request->headers->get('X-Shop-Key')` */
const headers = /headers?(?:String)?(?:(?:\.|->)\w+)?\s*[([]\s*["']([\w-]+)["']/gi
const named = /["']((?:\w+-)+(?:key|token)|api-?key)["']/i

/** `request.getParameter("key")` */
const inAddress = /\bgetParameter\(\s*"((?:api[-_]?)?key|(?:\w+[-_]?)?token)"/i

/** `Request.Query.Where(one => one.Key == "api-key")` */
const isAboutAddress = (source: string) => /\brequest\.query\b/i.test(source) && !/header/i.test(source)

/** The way to sign in that this source code checks. */
export function signInIn(source: string): SignIn | undefined {
  const read = [...source.matchAll(headers)].map(([, name]) => name!)
  const key = read.find(
    (name) => /key|token|session|identity|^auth(?!ori[sz]ation$)/i.test(name) && !/[cx]srf/i.test(name),
  )
  // A token of that form may come in a header of its own.
  if (key && !read.some((name) => /^authori[sz]ation$/i.test(name))) return signInWithHeader(key)
  if (/bearer|jwt/i.test(source)) return signInBy('bearerAuth')
  if (/["']Basic\b|\bbasic[-_]?(?:http_?)?auth/i.test(source) || /[a-z]BasicAuth/.test(source))
    return signInBy('basicAuth')
  const name = named.exec(source)?.[1]
  if (name) return isAboutAddress(source) ? signInWithQuery(name) : signInWithHeader(name)
  const parameter = inAddress.exec(source)?.[1]
  return parameter ? signInWithQuery(parameter) : undefined
}
