import { STATUS_CODES } from 'node:http'
import type { Knowledge, Native } from '../../program/natives'
import { constant } from '../../program/values'
import { each } from '../../types/basics'
import { statusOf } from '../status'

// `HttpStatus.NOT_FOUND.value()` and `HttpServletResponse.SC_NOT_FOUND` are numbers, also for who is handed them.

const names = Object.entries(STATUS_CODES).map(([code, phrase = '']) => ({
  name: phrase
    .replace(/'/g, '')
    .replace(/[^a-z]+/gi, '_')
    .toUpperCase(),
  number: constant(Number(code)),
}))

/** `Response.Status.GONE.getStatusCode()` of JAX-RS, and what Micronaut calls so */
const numberOfName: Native = ({ self, args, module }) => {
  const isName = self?.is === 'outside' && /(?:^|\.)[A-Z_]+$/.test(self.path)
  const status = isName && args.length === 0 && module.language === 'java' ? statusOf(self) : undefined
  return status ? constant(Number(status)) : undefined
}

export const statusNumbers: Knowledge = {
  calls: {
    ...each('any.getStatusCode any.getCode', numberOfName),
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
