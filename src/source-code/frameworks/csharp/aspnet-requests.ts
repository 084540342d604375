/*
 * Follows handlers that work on the raw request and notes what they read of it. Properties lead
 * from a context or controller to the request, and from there to the inputs of the contract; calls
 * on these inputs then record names and types directly on them. Once that is done, settleInputs
 * tidies what such code leaves behind, such as parts of a header that was asked like a list.
 */
import { type Contract, formType } from '../../program/contract'
import { type Knowledge, methodsOf, type Native, type Property } from '../../program/natives'
import { type Input, oneOf, outside, plainTextOf, unknown, type Value } from '../../program/values'
import { binary, each } from '../../types/basics'

// What handlers of ASP.NET that take the whole request read of it: `context.Request.Form["name"]`.

const request = 'HttpRequest'
/**
 * The input is wrapped, not copied, so a name asked of this value is noted in the contract itself.
 */
const input = (of: Input): Value => ({ is: 'input', input: of })
const hasBody = ({ method }: Contract) => /^(?:POST|PUT|PATCH)$/.test(method)

const form = (contract: Contract): Value => {
  // Asking for the body would note a form type, which a GET must not get.
  if (!hasBody(contract)) return unknown
  const isMultipart = contract.bodyTypes.has('multipart/form-data')
  return input(contract.bodyAs(isMultipart ? 'multipart/form-data' : formType))
}

/** The properties that common headers have: `Request.Headers.IfNoneMatch` */
const headerProperty =
  /^(?:Accept(?:Charset|Encoding|Language)|CacheControl|Content(?:Disposition|Encoding|Language|Length|Location|Range|Type)|If(?:Match|ModifiedSince|NoneMatch|Range|UnmodifiedSince)|RequestId|UserAgent|XRequestedWith)$/

const headers = ({ header }: Contract): Value => {
  // `IfNoneMatch` is sent as `If-None-Match`. Names that are no such property, like `X-Key`, stay
  // as written.
  header.sentAs = (name) => (headerProperty.test(name) ? name.replace(/\B(?=[A-Z])/g, '-') : name)
  return input(header)
}

/** `JsonSerializer.Deserialize<Car>(text)` */
const typed: Native = ({ tracer, args: [from], types: [type] }) => {
  const one = oneOf(from)
  // The type is noted only when the text comes straight from the request, but the result is an
  // instance of it either way.
  if (one.is === 'input' && type) one.input.typed = type
  return type ? tracer.instance(type) : (from ?? unknown)
}

/** `form.TryGetValue("name", out var name)` */
const named: Native = ({ self, args }) => {
  const one = oneOf(self)
  const name = plainTextOf(args[0])
  // Asking for the name is enough to record it; a name that is not known as plain text records
  // nothing.
  if (one.is === 'input' && name !== undefined) one.input.get(name)
  return unknown
}

/** What a list of texts has: `headers.IfMatch.Count`, `values[0]` */
const isOfTexts = /^(?:Count|Length|Value|HasValue|First\w*|\d+)$/

/** Each header and parameter is one text, though the code asks it like a list; files may have any name. */
export function settleInputs({ query, header, body, bodyTypes }: Contract): void {
  // An input with a type of its own is skipped, since its members are described by that type.
  for (const { members } of [query, header, body].filter(({ typed }) => !typed))
    for (const [name, input] of members) {
      const parts = [...input.members.keys()]
      const names = parts.filter((one) => !isOfTexts.test(one))
      const areFiles = name === 'Files' && bodyTypes.has(formType)
      // `headers.IfMatch.Count` leaves `Count` as a part of `IfMatch`; where all parts are of that
      // kind, they go and the header is a single text.
      if (names.length === 0 && parts.length > 0) input.members.clear()
      if (!areFiles) continue
      members.delete(name)
      // `form.Files["photo"]` becomes a binary field `photo` in a multipart body, and
      // `form.Files[0]` one called `file`. With the plain form type gone, fields added during this
      // loop can't come through here again.
      bodyTypes.clear()
      bodyTypes.add('multipart/form-data')
      for (const one of names.length > 0 ? names : ['file']) body.get(one).schema = binary
    }
}

export const wholeRequests: { calls: NonNullable<Knowledge['calls']>; members: Record<string, Property> } = {
  calls: {
    ...methodsOf<Native>([request], {
      ReadFormAsync: ({ tracer }) => form(tracer.contract),
      ReadFromJsonAsync: (call) =>
        typed({ ...call, args: [input(call.tracer.contract.bodyAs('application/json'))] }),
    }),
    // The reader stands for the input it reads, so text from `new StreamReader(request.Body)`
    // still leads Deserialize to the body, whose type it sets.
    StreamReader: ({ args }) => (oneOf(args[0]).is === 'input' ? args[0] : undefined),
    ...methodsOf<Native>(['input'], {
      ...each('ReadToEnd ReadToEndAsync ToString FirstOrDefault', (({ self }) => self) as Native),
      ...each('TryGetValue ContainsKey', named),
      // `request.Headers.Keys.Contains("X-Key")`
      Keys: () => unknown,
      'Keys.Contains': (call) => {
        const keys = oneOf(call.self)
        // `Keys` hides the headers one step down, so the name is recorded on what the keys were
        // taken from.
        return named({ ...call, self: keys.is === 'outside' ? keys.self : undefined })
      },
    }),
    ...each(
      'JsonSerializer.Deserialize JsonSerializer.DeserializeAsync JsonConvert.DeserializeObject',
      typed,
    ),
  },
  members: {
    ...methodsOf<Property>(
      ['HttpContext', 'ControllerBase', 'Controller', 'PageModel', 'AuthenticationHandler'],
      {
        Request: () => outside(request),
        Response: () => outside('HttpResponse'),
      },
    ),
    ...methodsOf<Property>(['ControllerBase', 'Controller', 'PageModel', 'EndpointFilterInvocationContext'], {
      HttpContext: () => outside('HttpContext'),
    }),
    ...methodsOf<Property>([request], {
      HttpContext: () => outside('HttpContext'),
      Method: (_, { contract }) => contract.methodAsked,
      Query: (_, { contract }) => input(contract.query),
      Headers: (_, { contract }) => headers(contract),
      Form: (_, { contract }) => form(contract),
      // Taken as JSON from the start; the type follows if the code deserializes it.
      Body: (_, { contract }) => (hasBody(contract) ? input(contract.bodyAs('application/json')) : unknown),
    }),
  },
}
