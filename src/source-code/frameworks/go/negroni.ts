import { type Knowledge, methodsOf, type Native, type Tracing } from '../../program/natives'
import { itemsOf, list, oneOf, outside, type Value } from '../../program/values'
import { each } from '../../types/basics'
import { Router, Routers } from '../routes'
import { httpStyle, itself, routerIn } from './served'

// `negroni.New(signedIn, negroni.Wrap(router))`: each stands before those after it, and the last one answers.

const chain = 'negroni.Negroni'
const last = 'negroni.last'

const partsOf = (args: readonly Value[]) =>
  args.flatMap((one) => (one.is === 'list' ? one.items : [one])).map(oneOf)

/** What stands before the others in a chain by now. */
const guardsOf = (self: Value | undefined): Value[] =>
  self?.is === 'outside' && self.data instanceof Router
    ? self.data.entries.flatMap((one) => (one.is === 'guards' ? one.guards : []))
    : itemsOf(self)

function put(tracer: Tracing, outer: Router, part: Value): void {
  const inner = routerIn(tracer, part)
  if (inner) outer.add({ is: 'router', path: '', router: inner, isWhole: true })
  else outer.add({ is: 'guards', guards: [part] })
}

const made: Native = ({ tracer, self, args }) => {
  const parts = [...guardsOf(self), ...partsOf(args)]
  const answer = parts.find((one) => one.is === 'outside' && one.path === last)
  // One that ends in a handler is handed to a router like a handler.
  if (answer?.is === 'outside') return list([...parts.filter((one) => one !== answer), answer.data as Value])
  const router = Routers.of(tracer).make(httpStyle, true)
  for (const one of parts) put(tracer, router, one)
  return outside(chain, { data: router })
}

const added: Native = ({ tracer, self, args }) => {
  const router = self?.is === 'outside' ? self.data : undefined
  if (router instanceof Router) for (const one of partsOf(args)) put(tracer, router, one)
  return self
}

const wrapped: Native = ({ tracer, args: [handler] }) =>
  handler && !routerIn(tracer, handler) ? outside(last, { data: oneOf(handler) }) : handler

export const negroni: Knowledge = {
  calls: {
    ...each('negroni.New negroni.Classic', made),
    ...each('negroni.Wrap negroni.WrapFunc', wrapped),
    'negroni.HandlerFunc': itself,
    ...methodsOf([chain], { With: made, ...each('Use UseFunc UseHandler UseHandlerFunc', added) }),
  },
}
