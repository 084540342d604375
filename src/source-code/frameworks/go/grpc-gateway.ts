/*
 * Turns routes registered on a `runtime.ServeMux` into operations. `pattern` runs the number
 * program of an address and gives its path, `MustPattern` unwraps that, and `handle` adds a route
 * to the router behind the mux, with `read` to be called for it later. `read` goes through the
 * handler as usual and then makes the schema of the body again by the rules for messages.
 */
import { isRecord } from '../../../base/record'
import { type Call, methodsOf, type Native } from '../../program/natives'
import {
  itemsOf,
  list,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  text,
  unknown,
  type Value,
} from '../../program/values'
import { sentAsMessages } from '../../types/protobuf'
import { schemasOf } from '../../types/schemas'
import { type Reading, Routers, routerValue } from '../routes'
import { httpStyle, readHandler } from './served'

// `mux.Handle("GET", pattern, func(w, r, params))`: code that was generated hands requests on to another server.

const mux = 'runtime.ServeMux'

/** The words of the little language in which generated code writes an address. */
const words = { any: 1, fixed: 2, rest: 3, joined: 4, named: 5 }

/**
 * Anything but a constant becomes NaN, which equals none of the `words`, so such a step adds
 * nothing to the path.
 */
const numberIn = (value: Value): number => {
  const one = oneOf(value)
  return one.is === 'constant' ? Number(one.value) : Number.NaN
}

/** `runtime.NewPattern(1, []int{2, 0, 1, 0, 4, 1, 5, 1}, []string{"users", "id"}, "")` is `/users/{id}`. */
const pattern: Native = ({ args: [, said, names, verb] }) => {
  const program = itemsOf(said).map(numberIn)
  const pool = itemsOf(names).map((one) => plainTextOf(one) ?? '')
  const parts: string[] = []
  // The numbers go in pairs, a word and what it is about, and `parts` is a stack. For the example
  // above, `2, 0` pushes `users`, `1, 0` pushes `{any}`, `4, 1` joins the last part with itself
  // alone, and `5, 1` turns it into `{id}`. A last number without a partner is left out.
  for (let at = 0; at + 1 < program.length; at += 2) {
    const [word, about = 0] = program.slice(at, at + 2)
    if (word === words.any || word === words.rest) parts.push('{any}')
    else if (word === words.fixed) parts.push(pool[about] ?? '')
    else if (word === words.joined) parts.push(parts.splice(-about).join('/'))
    else if (word === words.named) parts.push(namedPart(parts.pop() ?? '', pool[about] ?? ''))
  }
  const ending = plainTextOf(verb)
  // A pair, as the Go function also returns an error; `MustPattern` takes the first item of it.
  // With the verb `cancel`, the path ends in `:cancel`.
  return list([text(`/${parts.join('/')}${ending ? `:${ending}` : ''}`), unknown])
}

/** `{name=users/*}` is `users/{name}`. */
const namedPart = (part: string, name: string) => part.replace(/\{any\}(?!.*\{any\})/, `{${name}}`)

/** The gateway passes requests on to another server, which may have guards. */
function read(reading: Reading): void {
  readHandler(reading)
  const { contract, tracer } = reading
  contract.isHandedOn = true
  const { typed } = contract.body
  if (!typed) return
  const schemas = schemasOf(tracer)
  const { habits } = schemas
  // The habits are shared by whatever asks `schemas`, so they are swapped for this one type and
  // put back right after it.
  schemas.habits = sentAsMessages
  const schema = schemas.ofType(typed)
  schemas.habits = habits
  contract.body.schema = schema
  // A message without fields needs no body.
  const { properties } = schemas.resolved(schema)
  // Where `properties` is no record, nothing is known of the fields, and the body stays.
  if (isRecord(properties) && Object.keys(properties).length === 0) contract.bodyTypes.clear()
}

const handle: Native = (call: Call) => {
  const { tracer, self, args, module, line } = call
  const [method, path, handler = unknown] = args
  const route = {
    method: plainTextOf(method)?.toUpperCase() ?? '*',
    path: pathIn(path),
    module,
    line,
    handlers: [handler],
    read,
  }
  // A method that is no plain text was noted as `*` above, and a handler that is missing as
  // `unknown`, so the route is added all the same.
  Routers.of(tracer).behind(self, httpStyle).add({ is: 'route', route })
  return unknown
}

export const grpcGateway: Record<string, Native> = {
  'runtime.NewServeMux': ({ tracer }) => routerValue(mux, Routers.of(tracer).make(httpStyle, true)),
  'runtime.NewPattern': pattern,
  'runtime.MustPattern': ({ args: [made] }) => itemsOf(made)[0] ?? made,
  ...methodsOf([mux], { Handle: handle, HandlePath: handle }),
  'runtime.MarshalerForRequest': () => list([outside('runtime.Marshaler'), outside('runtime.Marshaler')]),
  'runtime.Marshaler.NewDecoder': ({ args }) => outside('json.Decoder', { data: args[0] }),
}
