import { formType } from '../program/contract'
import type { Native } from '../program/natives'
import type { Program } from '../program/program'
import { membersOf, oneOf, plainTextOf, unknown, type Value } from '../program/values'

/** A page with a form takes what is sent from it at its own address. */
const handleRequest: Native = ({ tracer: { contract, program }, self, args }) => {
  const request = oneOf(args[0])
  if (request.is !== 'outside' || request.path !== 'symfony.Request' || isSearch(program, self))
    return unknown
  if (contract.method === 'GET') contract.showsForm = true
  else contract.bodyAs(formType)
  return unknown
}

const saysGet = /(?:setMethod\(|['"]method['"]\s*=>)\s*(?:['"]GET|Request::METHOD_GET)/

/** What a search looks for stands in the address: its options say so, its type, or who builds it. */
function isSearch(program: Program, form: Value | undefined): boolean {
  const made = oneOf(form)
  if (made.is !== 'outside') return false
  const args = (made.args ?? []).map(oneOf)
  const [first] = args
  if (made.path.endsWith('.setMethod()') && plainTextOf(first) === 'GET') return true
  if (args.some((one) => plainTextOf(membersOf(one).get('method')) === 'GET')) return true
  const type = first?.is === 'type' ? first : undefined
  const text = type && program.excerpt(type.module.path, type.code.line, type.code.lastLine)
  return saysGet.test(text ?? '') || isSearch(program, made.self)
}

export const formCalls: Record<string, Native> = { 'any.handleRequest': handleRequest }
