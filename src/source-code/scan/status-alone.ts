import { isRecord, listOf } from '../../base/record'
import { type FunctionCode, returnedIn } from '../code'
import type { LanguageId } from '../languages/languages'

// Whoever reads something gets more than a status. Where an answer seems to have no body, what writes it is out of sight,
// unless the handler says a status and nothing else.

/** `func (s *Server) health(w http.ResponseWriter, r *http.Request) { w.WriteHeader(http.StatusOK) }` */
function writesStatus(code: FunctionCode | undefined): boolean {
  const said = JSON.stringify(code?.body ?? '')
  const calls = said.split('"is":"call"').length - 1
  return calls > 0 && calls === said.split(/"name":"(?:WriteHeader|Status|SendStatus|NoContent)"/).length - 1
}

/** `return Response(status=200)`, `return new Response('', 200)` */
function isStatus(returned: unknown): boolean {
  const { to, args } = isRecord(returned) && returned.is === 'call' ? returned : {}
  const isResponse = isRecord(to) && /(?:response|noContent|withStatus)$/i.test(String(to.name))
  return isResponse && listOf(args).every((one) => isRecord(one) && isNoContent(one.name, one.value))
}

const isNoContent = (name: unknown, value: unknown): boolean =>
  /^status/.test(String(name)) ||
  (isRecord(value) && (value.is === 'constant' || (value.is === 'text' && value.value === '')))

const isGiven = ({ parameters }: FunctionCode, returned: unknown): boolean =>
  isRecord(returned) && returned.is === 'name' && parameters.some(({ name }) => name === returned.name)

const judges: Partial<Record<LanguageId, (code: FunctionCode | undefined) => boolean>> = {
  go: writesStatus,
  python: (code) => returnedIn(code?.body).some(isStatus),
  // `function ($request, $response) { return $response; }`
  php: (code) =>
    code !== undefined && returnedIn(code.body).every((one) => !one || isStatus(one) || isGiven(code, one)),
}

/** Whether the handler of a GET may well have answered with no more than a status. */
export const saysStatusAlone = (language: LanguageId, code: FunctionCode | undefined): boolean =>
  judges[language]?.(code) ?? true
