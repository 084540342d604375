import { methodsOf, type Native, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { type Located, type Outside, outside, type Value } from '../../program/values'
import { sourceOf } from '../handler-code'
import { classOf, methodOf } from '../marks'

// Listeners of the program stand around all controllers: some refuse requests, others make responses.

/** The type of event that a method is given, with all such methods: `public function onKernelView(ViewEvent $event)`. */
const listenersOf = once(({ program }: Tracing): ReadonlyMap<string, readonly Located<'function'>[]> => {
  const all = new Map<string, Located<'function'>[]>()
  for (const path of program.paths) {
    const module = /(?:Listener|Subscriber)\b.*\.php$/.test(path) ? program.module(path) : undefined
    for (const { code } of module?.types.values() ?? [])
      for (const method of code.methods) {
        const type = method.parameters[0]?.type
        const event = type?.is === 'named' ? type.name.slice(type.name.lastIndexOf('\\') + 1) : ''
        if (event.endsWith('Event'))
          all.set(event, [...(all.get(event) ?? []), methodOf(method, code, module!)])
      }
  }
  return all
})

const named = (tracer: Tracing, ...events: readonly string[]): readonly Located<'function'>[] =>
  events.flatMap((event) => listenersOf(tracer).get(event) ?? [])

// ---- Before controllers

const refuses =
  /\b(?:AccessDenied|Unauthori[sz]ed|Authentication)\w*Exception\b|\bHTTP_(?:UNAUTHORIZED|FORBIDDEN)\b/

/** `if ($controller instanceof NeedsToken)` */
const forSome = /\binstanceof\s+(\w*(?:Controller|Token|Auth|Secur)\w*)/

const refusing = once((tracer: Tracing): readonly string[] =>
  named(tracer, 'ControllerEvent', 'RequestEvent', 'FilterControllerEvent', 'GetResponseEvent')
    .map((one) => sourceOf(tracer, one))
    .filter((source) => refuses.test(source)),
)

/** Whether a listener may refuse requests before they get to this controller. */
export function mayBeRefused(tracer: Tracing, { self }: Located<'function'>): boolean {
  const bases = classOf(tracer, self)?.code.bases ?? []
  return refusing(tracer).some((source) => {
    const [, type] = forSome.exec(source) ?? []
    return !type || bases.some((one) => one.is === 'named' && one.name.endsWith(type))
  })
}

// ---- After them

interface Shown {
  result: Value
  response?: Value | undefined
}

const event = 'symfony.ViewEvent'
const shownBy = (self: Value | undefined): Shown => (self as Outside).data as Shown

/** The response that one makes of what is none; undefined where there is none, or where it leaves that to others. */
export function throughListener(tracer: Tracing, result: Value): Value | undefined {
  const [listener] = named(tracer, 'ViewEvent', 'GetResponseForControllerResultEvent')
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
