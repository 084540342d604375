/*
 * Turns reads from a servlet request into inputs of the contract: query parameters, headers,
 * uploaded files and the body. A name that can be read as plain text leads to an input that the
 * handler's code then works with. Without one the result is unknown, and for query parameters a
 * gap is noted as well.
 */
import { type Call, type Knowledge, methodsOf, type Native } from '../../program/natives'
import { list, outside, plainTextOf, unknown, type Value } from '../../program/values'
import { each } from '../../types/basics'

// What code reads from the request itself, wherever it got that: `request.getParameter("page")`.

const readFrom =
  (place: 'query' | 'header', wrap: (value: Value) => Value = (value) => value): Native =>
  ({ tracer: { contract }, args }) => {
    const name = plainTextOf(args[0])
    if (name !== undefined) return wrap({ is: 'input', input: contract[place].get(name) })
    // A header that only settings name says who sends a request.
    if (place === 'query') contract.gaps.add('query-unknown')
    return unknown
  }

const file: Native = ({ tracer: { contract }, args }: Call) => {
  const name = plainTextOf(args[0])
  // Asked for before the name is checked: even a file of unknown name shows that the body is a
  // multipart form.
  const body = contract.bodyAs('multipart/form-data')
  if (name === undefined) return unknown
  const input = body.get(name)
  input.schema = { type: 'string', format: 'binary' }
  return { is: 'input', input }
}

/** `request.getFileMap()`: files under names that only the running program knows. */
const files: Native = ({ tracer: { contract } }) => {
  const body = contract.bodyAs('multipart/form-data')
  body.isPassedOn = true
  return unknown
}

/** All that there is, by names that only the running program knows. */
const whole: Native = ({ tracer: { contract } }) => {
  contract.gaps.add('query-unknown')
  return unknown
}

/**
 * Raw reads name no type, so the body is taken as JSON.
 */
const body: Native = ({ tracer: { contract } }) => ({
  is: 'input',
  input: contract.bodyAs('application/json'),
})

/** `ServletRequestUtils.getRequiredIntParameter(request, "id")` */
const readBy =
  (type: string, required: boolean): Native =>
  ({ tracer: { contract }, args }) => {
    // The request itself is the first argument here, so the name is the second.
    const name = plainTextOf(args[1])
    if (name === undefined) {
      contract.gaps.add('query-unknown')
      return unknown
    }
    const input = contract.query.get(name)
    input.schema = { type }
    // The required readers throw when the parameter is missing, while the others return null or a
    // default.
    input.required = required
    return { is: 'input', input }
  }
/**
 * `Int` gives both `getIntParameter` and `getRequiredIntParameter`, each read as `integer`; only
 * the second makes its parameter required.
 */
const readers = Object.fromEntries(
  Object.entries({
    String: 'string',
    Int: 'integer',
    Long: 'integer',
    Double: 'number',
    Boolean: 'boolean',
  }).flatMap(([name, type]) => [
    [`ServletRequestUtils.get${name}Parameter`, readBy(type, false)],
    [`ServletRequestUtils.getRequired${name}Parameter`, readBy(type, true)],
  ]),
)

export const servletRequests: Knowledge['calls'] = {
  ...readers,
  ...methodsOf(
    'HttpServletRequest ServletRequest HttpServletRequestWrapper MultipartHttpServletRequest MultipartRequest WebRequest NativeWebRequest ServletWebRequest'.split(
      ' ',
    ),
    {
      getParameter: readFrom('query'),
      getParameterValues: readFrom('query', (value) => list([value], true)),
      ...each('getParameterMap getParameterNames', whole),
      getHeader: readFrom('header'),
      ...each('getFile getFiles getPart', file),
      ...each('getFileMap getMultiFileMap getFileNames getParts', files),
      ...each('getReader getInputStream', body),
      // The result bears one of the names listed above, so that reads from the unwrapped request
      // are found here too.
      getNativeRequest: () => outside('HttpServletRequest'),
    },
  ),
}
