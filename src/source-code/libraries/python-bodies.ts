import type { Contract } from '../program/contract'
import { type Knowledge, methodsOf, type Native } from '../program/natives'
import { dataInText, oneOf, outside, type Value } from '../program/values'
import { binary, each } from '../types/basics'

const bytes = 'python.bytes'
const plain = 'application/octet-stream'

/** The body as it came, which may be anything. */
export const bytesOfBody = (): Value => outside(bytes)

/** The same for a body that is used as raw bytes. */
export const plainBody = (_: Value, { contract }: { contract: Contract }): Value => {
  if (contract.bodyTypes.size === 0) contract.bodyAs(plain).schema ??= binary
  return bytesOfBody()
}

/** `json.loads(request.body)` says what stands in it. */
const loads: Native = ({ tracer: { contract }, args }) => {
  const one = oneOf(args[0])
  // `json.loads(json.dumps(order))`
  const written = dataInText(one)
  if (written) return written
  if (one.is !== 'outside' || one.path !== bytes) return undefined
  if (contract.bodyTypes.delete(plain)) contract.body.schema = undefined
  return { is: 'input', input: contract.bodyAs('application/json') }
}

export const pythonBodies: Knowledge = {
  calls: {
    ...each('json.loads simplejson.loads ujson.loads orjson.loads', loads),
    ...methodsOf([bytes], { decode: ({ self }) => self }),
  },
}
