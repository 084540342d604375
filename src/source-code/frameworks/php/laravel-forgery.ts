import { methodsOf, type Native, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { texts, type Value } from '../../program/values'
import type { Reading } from '../routes'
import { type Standing, typeAt } from './laravel-middleware'
import { listOfTexts } from './laravel-rules'

// What changes something for the pages of a program is refused without the token of their session.

const checks = /(?:^|\\)(?:(?:Verify|Validate)CsrfToken|PreventRequestForgery)$/

/** `protected $except = ['stripe/*']`, `$middleware->validateCsrfTokens(except: ['stripe/*'])` */
const spared = once((tracer: Tracing): Set<string> => {
  const all = new Set<string>()
  for (const name of ['VerifyCsrfToken', 'ValidateCsrfToken', 'PreventRequestForgery']) {
    const type = typeAt(tracer, name)
    const { value } = type?.code.fields.find((one) => one.name === 'except') ?? {}
    if (type && value) for (const one of listOfTexts(tracer.evaluate(value, type.module.scope))) all.add(one)
  }
  return all
})

const sparing: Native = ({ tracer, args, named, self }) => {
  const said: Value | undefined = named.get('except') ?? args[0]
  for (const one of listOfTexts(said)) spared(tracer).add(one)
  return self
}

export const forgeryCalls: Record<string, Native> = methodsOf(['laravel.Middleware'], {
  validateCsrfTokens: sparing,
  preventRequestForgery: sparing,
})

const fits = (path: string, pattern: string): boolean => {
  const parts = pattern.replace(/^\/|\/$/g, '').split('*')
  const words = parts.map((one) => one.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'))
  return new RegExp(`^${words.join('.*')}$`).test(path.replace(/^\/|\/$/g, ''))
}

/**
 * Forms may send it as `_token`; the header does for all.
 * @param isOfPages it stands in the group of the program's pages, which has that check unless the program lists another
 * @returns whether it is needed
 */
export function noteForgery(
  { contract, tracer, path }: Reading,
  standing: readonly Standing[],
  isOfPages: boolean,
  without: readonly string[],
): boolean {
  const isSafe = /^(?:GET|HEAD|OPTIONS)$/.test(contract.method)
  const isListed = standing.some((one) => one.path.endsWith('StartSession'))
  const isChecked = standing.some((one) => checks.test(one.path)) || (isOfPages && !isListed)
  if (isSafe || !isChecked || without.some((one) => one === 'web' || checks.test(one))) return false
  if ([...spared(tracer)].some((one) => fits(path, one))) return false
  const token = contract.header.get('X-CSRF-TOKEN')
  token.schema = texts
  token.required = true
  return true
}
