import { type Located, oneOf } from '../../program/values'
import type { Reading } from '../routes'
import { foreignDecorator } from './foreign-decorators'

const ofFramework = /^(?:django|rest_framework|drf_yasg|drf_spectacular)\./

/**
 * Whether a method can't be called with what its address brings: `def delete(self, request, id)` at `/users/`, where
 * the same class also answers at `/users/{id}/`, and `def post(self, request)` there.
 * @param first how many arguments it gets beside those
 */
export function failsAt(
  { tracer, path, route }: Reading,
  { code, scope }: Located<'function'>,
  first: number,
): boolean {
  // Others may hand over more: `@api.arguments(OrderSchema)`.
  const isPlain = code.marks.every(({ value }) => {
    const one = oneOf(value && tracer.evaluate(value, scope))
    return one.is === 'outside' && (ofFramework.test(one.path) || foreignDecorator(one.path))
  })
  if (!isPlain) return false
  const variables = [...path.matchAll(/\{([^{}]+)\}/g)].map(([, name]) => name!)
  const taken = code.parameters.slice(first)
  const needed = taken.filter(({ value, optional, rest }) => !value && !optional && !rest)
  if (needed.length > variables.length) return true
  // Groups of an expression may have no names.
  const takesAll = taken.some(({ rest }) => rest) || /\(/.test(route.path)
  const isTaken = (name: string) => name === 'language_code' || taken.some((one) => one.name === name)
  return !takesAll && !variables.every(isTaken)
}
