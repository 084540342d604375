import type { FunctionCode } from '../../code'
import { methodsOf, type Native, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { type Located, type Outside, outside, type Value } from '../../program/values'
import { methodOf } from '../marks'

// Of what a controller gives back, and that is no response, a listener of the program makes one.

/** `public function onKernelView(ViewEvent $event)` */
const makesResponses = ({ parameters: [first] }: FunctionCode): boolean =>
  first?.type?.is === 'named' &&
  /(?:^|\\)(?:ViewEvent|GetResponseForControllerResultEvent)$/.test(first.type.name)

const listenerOf = once(({ program }: Tracing): Located<'function'> | undefined => {
  for (const path of program.paths) {
    const module = /(?:Listener|Subscriber)\b.*\.php$/.test(path) ? program.module(path) : undefined
    for (const { code } of module?.types.values() ?? []) {
      const method = code.methods.find(makesResponses)
      if (method) return methodOf(method, code, module!)
    }
  }
  return undefined
})

interface Shown {
  result: Value
  response?: Value | undefined
}

const event = 'symfony.ViewEvent'
const shownBy = (self: Value | undefined): Shown => (self as Outside).data as Shown

/** The response that a listener makes of it; undefined where there is none, or where it leaves that to others. */
export function throughListener(tracer: Tracing, result: Value): Value | undefined {
  const listener = listenerOf(tracer)
  if (!listener) return undefined
  const data: Shown = { result }
  tracer.call(listener, [outside(event, { data })], listener.scope.module)
  return data.response
}

export const viewCalls: Record<string, Native> = methodsOf([event], {
  getControllerResult: ({ self }) => shownBy(self).result,
  getRequest: () => outside('symfony.Request'),
  setResponse: ({ self, args }) => {
    shownBy(self).response = args[0]
    return self
  },
})
