/*
 * Turns what a controller reads of a Symfony request into entries in the contract of its route.
 * Members such as `$request->query` become inputs tied to one part of the contract, and calls on
 * these pick a field by its name and may give it a schema. Calls on the request itself choose the
 * part by the variables of the route and by its method. Deserializing ties a body to a class and
 * goes on with an instance of it. The variables have to be in `variablesNow` before `get` is
 * traced, as otherwise no name counts as one of the path.
 */
import type { JsonObject } from '../../../base/record'
import { named } from '../../code'
import { formType } from '../../program/contract'
import { type Call, methodsOf, type Native, type Property } from '../../program/natives'
import { Noted } from '../../program/once'
import {
  decided,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  texts,
  unknown,
  type Value,
} from '../../program/values'
import { binary, boolean, each, integer, string } from '../../types/basics'
import { schemasOf } from '../../types/schemas'

// What controllers read of a request: `$request->query->getInt('page')`.

const request = 'symfony.Request'

/** The variables in the address of the route that is being read. */
export const variablesNow = new Noted<readonly string[]>()

const typedBag =
  (schema: JsonObject): Native =>
  ({ self, args }) => {
    const one = oneOf(self)
    const name = plainTextOf(args[0])
    // Without a readable name there is no field to note, so the contract stays as it was.
    if (one.is !== 'input' || name === undefined) return unknown
    const input = one.input.get(name)
    input.becomes(schema)
    return { is: 'input', input }
  }

/** `$request->query->getEnum('size', Size::class)` */
const choice: Native = (call) => {
  // Where the second argument is a type, the field takes the schema of that type; otherwise it is
  // a plain string.
  const type = oneOf(call.args[1])
  const schema =
    type.is === 'type'
      ? schemasOf(call.tracer).ofType({ type: named(type.code.name), module: type.module })
      : string
  return typedBag(schema)(call)
}

const all: Native = ({ self, args }) => {
  const [one, name] = [oneOf(self), plainTextOf(args[0])]
  // `$request->query->all()` has no name and gives back the whole bag, while `all('ids')` goes on
  // with that one field.
  if (one.is !== 'input' || name === undefined) return self
  const input = one.input.get(name)
  // `?ids[]=1&ids[]=2`, unless the program asks for its members by name
  if (input.schema === texts) {
    // The field must not stay a list of texts once its members are read by name, so that schema
    // moves to `any`, which stands for each member.
    input.schema = undefined
    input.any.schema = texts
  }
  return { is: 'input', input }
}

const file = 'symfony.File'

/** What a link brings along that a package has made to confirm an address: `validateEmailConfirmation($uri, …)` */
const signedLink: Native = ({ tracer: { contract } }) => {
  // These go into the query as required although the controller never reads them by itself, since
  // only the helper looks at them.
  for (const [name, schema] of Object.entries({ expires: integer, signature: string, token: string })) {
    const part = contract.query.get(name)
    part.schema = schema
    part.required = true
  }
  return unknown
}

export const requestCalls: Record<string, Native> = {
  // Mostly what nobody has handed on: the rest of a handler reads the same request by itself.
  'Request.createFromGlobals': () => unknown,
  ...methodsOf(
    ['VerifyEmailHelperInterface', 'VerifyEmailHelper'],
    each('validateEmailConfirmation validateEmailConfirmationFromRequest', signedLink),
  ),
  ...methodsOf([request], {
    ...each('getContent toArray getPayload', (({ tracer }) => ({
      is: 'input',
      input: tracer.contract.bodyAs('application/json'),
    })) as Native),
    get: ({ tracer, args }) => {
      const name = plainTextOf(args[0])
      if (name === undefined) return unknown
      // Wherever it stands: in the path, behind it, or in a form, which comes with a body.
      const { contract } = tracer
      const { path, query, method } = contract
      const isInPath = variablesNow.in(tracer)?.includes(name)
      // The order of these choices counts: `bodyAs` is reached only if the name is no variable of
      // the path and the method isn't GET. So `get('id')` on `/orders/{id}` stays in the path, and
      // `get('page')` of a GET route goes to the query without giving the route a body.
      const holder = isInPath ? path : method === 'GET' ? query : contract.bodyAs(formType)
      return { is: 'input', input: holder.get(name) }
    },
    getMethod: ({ tracer }) => tracer.contract.methodAsked,
    isMethod: ({ tracer: { contract }, args }) => {
      const wanted = plainTextOf(args[0])?.toUpperCase() ?? ''
      const asked = plainTextOf(contract.methodAsked) ?? ''
      // The contract hears of both methods before the answer is decided. `isMethod('post')` is
      // compared in capitals, so it holds where POST is asked.
      contract.compares(asked, wanted)
      return decided(asked === wanted)
    },
  }),
  'symfony.files.get': ({ tracer, args }) => {
    tracer.contract.body.get(plainTextOf(args[0]) ?? 'file').schema = binary
    return outside(file)
  },
  ...methodsOf([file], {
    ...each('getClientOriginalName getClientOriginalExtension guessExtension getMimeType', () =>
      shaped(string),
    ),
    getSize: () => shaped(integer),
  }),
  ...methodsOf(['input'], {
    getInt: typedBag(integer),
    getBoolean: typedBag(boolean),
    ...each('getString getDigits getAlpha getAlnum', typedBag(string)),
    getEnum: choice,
    all,
  }),
  // `$serializer->deserialize($request->getContent(), User::class, 'json')`
  'SerializerInterface.deserialize': ({ args, tracer }) => {
    const [from, type] = args.map(oneOf)
    if (from?.is !== 'input' || type?.is !== 'type') return unknown
    const typed = { type: named(type.code.name), module: type.module }
    // The input itself takes the type, so the class describes what the request sends, while the
    // program goes on with an instance of it.
    from.input.typed = typed
    return tracer.instance(typed)
  },
  // `$serializer->denormalize(array_merge($request->query->all(), $sent), Order::class)`
  ...each('DenormalizerInterface.denormalize Serializer.denormalize', (({ args, tracer }) => {
    const type = oneOf(args[1])
    if (type.is !== 'type') return unknown
    const typed = { type: named(type.code.name), module: type.module }
    const { body, bodyTypes } = tracer.contract
    // The class describes the body only if a body was noted before and has no type yet, so the
    // first class wins. Its schema is cleared along with that, so that the type alone describes
    // it. Without a body only the instance is given.
    if (bodyTypes.size > 0 && !body.typed) Object.assign(body, { typed, schema: undefined })
    return tracer.instance(typed)
  }) as Native),
}

const bags: Record<string, (contract: Call['tracer']['contract']) => Value> = {
  query: ({ query }) => ({ is: 'input', input: query }),
  headers: ({ header }) => ({ is: 'input', input: header }),
  cookies: ({ cookie }) => ({ is: 'input', input: cookie }),
  attributes: ({ path }) => ({ is: 'input', input: path }),
  files(contract) {
    // Files need a multipart body, so types noted earlier are dropped. Together with the check in
    // `request`, a form that is read before or after its files ends up as multipart alone.
    contract.bodyTypes.clear()
    contract.bodyAs('multipart/form-data')
    return outside('symfony.files')
  },
  request(contract) {
    const hasParts = contract.bodyTypes.has('multipart/form-data')
    return { is: 'input', input: hasParts ? contract.body : contract.bodyAs(formType) }
  },
}

export const requestMembers: Record<string, Property> = Object.fromEntries(
  Object.entries(bags).map(([name, bag]): [string, Property] => [
    `${request}.${name}`,
    (_, { contract }) => bag(contract),
  ]),
)
