import type { JsonObject } from '../../base/record'
import type { Contract } from '../program/contract'
import { type Knowledge, methodsOf, type Native, type Property } from '../program/natives'
import { dataInText, Input, oneOf, outside, plainTextOf, type Value } from '../program/values'
import { binary, each } from '../types/basics'

const bytes = 'python.bytes'
const plain = 'application/octet-stream'

/** The body as it came, which may be anything. */
const bytesOfBody = (): Value => outside(bytes, { data: true })

/** The same for a body that is used as raw bytes. */
export const plainBody = (_: Value, { contract }: { contract: Contract }): Value => {
  if (contract.bodyTypes.size === 0) contract.bodyAs(plain).schema ??= binary
  return bytesOfBody()
}

/** What checks a signature over all bytes before a handler answers says nothing of a body that this one takes. */
export function forgetBytes({ bodyTypes, body }: Contract): void {
  if (bodyTypes.delete(plain)) body.schema = undefined
}

/** What a text holds that is read as JSON: `OrderSchema().loads(request.get_data())` */
export function readAsJson(text: Value | undefined, contract: Contract): Value | undefined {
  const one = oneOf(text)
  // `json.loads(json.dumps(order))`
  const written = dataInText(one)
  if (written) return written
  if (one.is !== 'outside' || one.path !== bytes) return undefined
  forgetBytes(contract)
  return { is: 'input', input: contract.bodyAs('application/json') }
}

/** `json.loads(request.body)` says what stands in it. */
const loads: Native = ({ tracer: { contract }, args }) => readAsJson(args[0], contract)

/** Who checks, keeps or measures bytes says nothing of what they are. */
const keeps =
  /(?:^|[._])(?:new|hmac|md5|sha\d*|digest|update|compare\w*|verif\w*|sign\w*|check\w*|write\w*|put\w*|keep\w*|save\w*|store\w*|upload\w*|send\w*|post|request|len|bool|str|bytes|BytesIO|StringIO|ContentFile|File|open|b64\w*|hexlify|quote|log\w*|debug|info|warn\w*|error|print|repr)$/i

/** `stripe.Webhook.construct_event(request.body, …)`: a package reads more in it than bytes. */
const handed: Native = ({ tracer: { contract }, data }) => {
  if (contract.isAnonymous || keeps.test(String(data))) return undefined
  forgetBytes(contract)
  contract.bodyAs('application/json').schema = { 'x-discovery-incomplete': ['type'] }
  return undefined
}

/** What `request.files` holds in this framework: each is a file, whatever is done with it. */
export function uploads(framework: string): Required<Pick<Knowledge, 'calls'>> & { files: Property } {
  const [all, one] = [`${framework}.files`, `${framework}.File`]
  const take =
    (schema: JsonObject): Native =>
    ({ tracer: { contract }, args }) => {
      const name = plainTextOf(args[0])
      if (!name) return outside(one)
      const input = contract.body.get(name)
      input.schema = schema
      return outside(one, { data: input })
    }
  return {
    calls: {
      [`${all}.get`]: take(binary),
      [`${all}.getlist`]: take({ type: 'array', items: binary }),
      // A missing one throws, unless the code has checked before.
      [`${all}[]`]: (call) => {
        const file = take(binary)(call)
        if (file?.is === 'outside' && file.data instanceof Input && call.tracer.isCertain)
          file.data.required ??= true
        return file
      },
    },
    files: (_, { contract }) => {
      contract.bodyTypes.clear()
      return outside(all, { data: contract.bodyAs('multipart/form-data') })
    },
  }
}

export const pythonBodies: Knowledge = {
  calls: {
    ...each('json.loads simplejson.loads ujson.loads orjson.loads', loads),
    ...methodsOf([bytes], { decode: ({ self }) => self, handed }),
  },
}
