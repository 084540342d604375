import { STATUS_CODES } from 'node:http'
import type { Knowledge } from '../../program/natives'
import { constant } from '../../program/values'

// `HttpStatus.NOT_FOUND.value()` and `HttpServletResponse.SC_NOT_FOUND` are numbers, also for who is handed them.

const names = Object.entries(STATUS_CODES).map(([code, phrase = '']) => ({
  name: phrase
    .replace(/'/g, '')
    .replace(/[^a-z]+/gi, '_')
    .toUpperCase(),
  number: constant(Number(code)),
}))

export const statusNumbers: Knowledge = {
  calls: {
    // Files may import such a name without its class.
    ...Object.fromEntries(
      names.flatMap(({ name, number }) =>
        [`HttpStatus.${name}.value`, `${name}.value`].map((path) => [path, () => number]),
      ),
    ),
    'HttpStatus.valueOf': ({ args }) => args[0],
  },
  members: Object.fromEntries(
    names.flatMap(({ name, number }) =>
      ['HttpStatus', 'HttpServletResponse'].map((owner) => [`${owner}.SC_${name}`, () => number]),
    ),
  ),
}
