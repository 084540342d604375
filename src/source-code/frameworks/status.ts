import { STATUS_CODES } from 'node:http'
import { allOf, oneOf, plainTextOf, textOf, type Value } from '../program/values'

const plain = (name: string) => name.replace(/[^a-z]/gi, '').toUpperCase()

const byName = new Map(Object.entries(STATUS_CODES).map(([code, phrase]) => [plain(phrase ?? ''), code]))
// Names that have changed, or that frameworks made themselves.
for (const [name, code] of [
  ['UNPROCESSABLEENTITY', '422'],
  ['REQUESTENTITYTOOLARGE', '413'],
  ['ENTITYTOOLARGE', '413'],
  ['REQUESTTOOLONG', '413'],
  ['CONTENTTOOLARGE', '413'],
  ['NONAUTHORITATIVEINFO', '203'],
  ['INTERNALERROR', '500'],
  ['INTERNAL', '500'],
  ['MOVED', '301'],
  ['REDIRECT', '302'],
  ['MOVEDTEMPORARILY', '302'],
  ['BADREQUESTERROR', '400'],
  ['NOPERMISSION', '403'],
  ['PERMISSIONDENIED', '403'],
  ['ACCESSDENIED', '403'],
  ['NOTAUTHENTICATED', '401'],
  ['AUTHENTICATIONFAILED', '401'],
]) {
  byName.set(name!, code!)
}

/** The code behind a name: `StatusCreated`, `HTTP_201_CREATED`, `NOT_FOUND`, `NotFoundException`. */
export function statusNamed(name: string): string | undefined {
  const number = /(?:^|\D)([1-5]\d\d)(?:\D|$)/.exec(name)?.[1]
  if (number) return number
  // Servlets and their like say `SC_NOT_FOUND`.
  const short = plain(name.replace(/^SC_/, '')).replace(
    /^(?:HTTPSTATUS|STATUSCODE|STATUS|HTTP|ERR(?!OR))(?=.)/,
    '',
  )
  const known = byName.get(short) ?? byName.get(short.replace(/(?:HTTP)?(?:EXCEPTION|ERROR)$/, ''))
  return known ?? byName.get(plain(name))
}

/** What packages call their answers to what went wrong: `badRequest`, `notFound`. */
export const errorNames: readonly string[] = Object.entries(STATUS_CODES).flatMap(([code, phrase = '']) => {
  const [first = '', ...rest] = phrase.replace(/[^\w ]/g, '').split(' ')
  return code >= '400' ? [first.toLowerCase() + rest.join('')] : []
})

/** The status that a value surely is. */
export function statusOf(value: Value | undefined): string | undefined {
  const one = oneOf(value)
  if (one.is === 'outside') {
    // `HttpStatus.BAD_REQUEST.value()` is a number of it, and so is `HTTPStatus.NOT_FOUND.value`.
    const path = one.path.replace(/\.(?:value(?:\(\))?|(?:code|getCode|getStatusCode|as_u16)\(\))$/, '')
    return statusNamed(path.slice(path.lastIndexOf('.') + 1))
  }
  const said = textOf(one)
  return said && /^[1-5]\d\d\b/.test(said) ? said.slice(0, 3) : undefined
}

/** Those that it may be. */
export const statusesOf = (value: Value | undefined): string[] => [
  ...new Set(allOf(value).flatMap((one) => statusOf(one) ?? [])),
]

/** `response()->json($order, $isNew ? 201 : 200)`: an answer for each status that it may have. */
export function withEach(statuses: readonly string[], answer: (status: string | undefined) => Value): Value {
  return statuses.length > 1 ? { is: 'either', of: statuses.map(answer) } : answer(statuses[0])
}

export const phraseOf = (status: string): string => STATUS_CODES[status] ?? 'Response'

/** Of an error that has one, or is called like it. */
export function statusOfError(error: Value): string | undefined {
  const one = oneOf(error)
  if (one.is === 'object') {
    for (const [name, value] of one.members) {
      const status = /^(?:http_?)?(?:status(?:_?code)?|code)$/i.test(name)
        ? (statusOf(value) ?? statusNamed(plainTextOf(value) ?? ''))
        : undefined
      if (status) return status
    }
    // `class Expired(HTTPException)`, made with `super().__init__(status_code=401)`
    const above = one.members.get('super')
    const status = above && statusOfError(above)
    return status ?? (one.type?.type.is === 'named' ? statusNamed(one.type.type.name) : undefined)
  }
  // In Python, that is said of what other classes have to do.
  if (one.is !== 'outside' || /^NotImplementedError(?:\(\))?$/.test(one.path)) return undefined
  // `new Problem(401, …)`
  const said = one.args?.flatMap((arg) =>
    arg.is === 'constant' || arg.is === 'outside' ? (statusOf(arg) ?? []) : [],
  )
  return (
    said?.find((status) => /^[45]/.test(status)) ??
    statusNamed(one.path.replace(/\(\)$/, '').split('.').at(-1) ?? '')
  )
}
