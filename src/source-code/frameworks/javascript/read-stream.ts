import type { Native } from '../../program/natives'
import { plainTextOf, unknown } from '../../program/values'

/** `request.on('data', (chunk) => chunks.push(chunk))`: the program puts the body together itself. */
export const readStream: Native = ({ tracer, self, args: [event, does = unknown], module }) => {
  if (plainTextOf(event) === 'data') tracer.contract.bodyAsStream()
  tracer.call(does, [], module)
  return self
}
