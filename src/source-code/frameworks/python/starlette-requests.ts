import { plainBody } from '../../libraries/python-bodies'
import { type Call, type Knowledge, methodsOf, type Native } from '../../program/natives'
import { holes, outside, sure, textOf, unknown, type Value } from '../../program/values'
import { each } from '../../types/basics'

const part =
  (name: 'query' | 'path' | 'header' | 'cookie') =>
  (_: Value, { contract }: Call['tracer']) => ({
    is: 'input' as const,
    input: contract[name],
  })

const requestTypes = ['starlette.requests.Request', 'fastapi.Request', 'fastapi.requests.Request']

const url = 'starlette.url'

/** The request of Starlette, which FastAPI hands on under its own name. */
export const starletteRequests: Knowledge = {
  calls: {
    // All that there is of a form, by names that only the running program knows.
    'input.multi_items': ({ self }) => {
      if (self?.is === 'input') self.input.isPassedOn = true
      return unknown
    },
    ...methodsOf(requestTypes, {
      json: ({ tracer }) => ({ is: 'input', input: tracer.contract.bodyAs('application/json') }),
      form: ({ tracer }) => ({ is: 'input', input: tracer.contract.bodyAs('multipart/form-data') }),
      // `async for chunk in request.stream(): …`
      ...each('body stream', (({ self = unknown, tracer }: Call) => plainBody(self, tracer)) as Native),
    }),
  },
  members: {
    // `if request.url.path.endswith('/hook'): …`: no variable stands for such a name.
    [`${url}.path`]: (_: Value, { contract }: Call['tracer']) => {
      const seen = textOf(contract.addressSeen('whole'))
      return seen === undefined ? undefined : sure(seen.replace(holes, '1'))
    },
    ...methodsOf(requestTypes, {
      query_params: part('query'),
      path_params: part('path'),
      headers: part('header'),
      cookies: part('cookie'),
      url: () => outside(url),
      method: (_: Value, { contract }: Call['tracer']) => contract.methodAsked,
    }),
  },
}
