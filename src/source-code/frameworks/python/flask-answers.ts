import type { Contract } from '../../program/contract'
import type { Call, Native, Tracing } from '../../program/natives'
import { partlyKnown } from '../../program/partly-known'
import {
  allOf,
  eitherOf,
  isKnown,
  oneOf,
  outside,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import type { Reading } from '../routes'
import { statusOf } from '../status'
import { type Written, writtenAs } from './flask-declared'
import { type MadeResponse, responseIn } from './responses'

// What a view of Flask gives back is a body, or one with its status and perhaps its headers: `return order, 201`

/** `'default'` where only the running program knows the status: `return data, error.status` */
function statusBeside(value: Value): string | undefined {
  if (value.is !== 'list') return undefined
  const [told] = allOf(value.items[1]).flatMap((one) => statusOf(one) ?? [])
  if (told || !value.isTuple) return told
  const second = oneOf(value.items[1])
  const type = second.is === 'instance' ? second.typed.type : undefined
  const isNumber =
    (second.is === 'shaped' && second.schema.type === 'integer') ||
    (type?.is === 'named' && type.name === 'int')
  const isUnread = !isKnown(second) || /^(?:input|outside)$/.test(second.is)
  return isUnread || isNumber ? 'default' : undefined
}

/** Only an encoder of the program's own can write its objects, unless they are plain data. */
function hasOwnObjects(tracer: Tracing, value: Value, depth = 0): boolean {
  const again = (one: Value) => depth < 3 && hasOwnObjects(tracer, one, depth + 1)
  if (value.is === 'either') return value.of.some(again)
  if (value.is === 'list') return value.items.some(again)
  if (value.is === 'object' && !value.type) return [...value.members.values()].some(again)
  const meaning = value.is === 'instance' ? tracer.meanings.of(value.typed) : undefined
  if (meaning?.is === 'form')
    return meaning.type.is === 'list' && again(tracer.instance({ ...meaning.typed, type: meaning.type.of }))
  return (
    meaning?.is === 'defined' &&
    meaning.code.sort === 'class' &&
    !isPlainData.test(JSON.stringify([meaning.code.marks, meaning.code.bases]))
  )
}

const isPlainData = /dataclass|TypedDict|NamedTuple|BaseModel|Enum|"dict"|Schema/

export function answer(
  { contract, tracer }: Pick<Reading, 'contract' | 'tracer'>,
  value: Value,
  written?: Written,
  status?: string,
) {
  const told = statusBeside(value)
  const isWithMore = value.is === 'list' && value.isTuple && /^[23]$/.test(`${value.items.length}`)
  if (value.is === 'list' && (told || isWithMore)) {
    for (const one of allOf(value.items[0])) answer({ contract, tracer }, one, written, told)
    return
  }
  const made = responseIn(value)
  const said = made?.status ?? status ?? contract.status ?? written?.status
  const schema = written && !made && !/^[45]/.test(said ?? '') ? writtenAs(written, value) : undefined
  if (schema) {
    contract.reply({ ...(said && { status: said }), schema, mediaType: 'application/json' })
    return
  }
  if (!/^[45]/.test(said ?? '') && hasOwnObjects(tracer, made?.value ?? value))
    contract.gaps.add('response-schema-unknown')
  const isNothing = value.is === 'constant' || (said === '204' && !made)
  const isText =
    value.is === 'text' ||
    (value.is === 'shaped' && value.schema.type === 'string') ||
    // `def render(template) -> str`
    (value.is === 'instance' && value.typed.type.is === 'named' && value.typed.type.name === 'str')
  contract.reply({
    ...(said && { status: said }),
    ...(made
      ? { ...made, status: said ?? '200' }
      : !isNothing && { value, mediaType: isText && !written?.isJson ? 'text/html' : 'application/json' }),
  })
}

/** What is answered when all goes well may have such a status, too: `return data, result.status` */
export function nameUsual({ replies }: Contract): void {
  if (replies.some(({ status }) => /^[23]/.test(status))) return
  for (const one of replies) if (one.status === 'default') one.status = '200'
}

const isEmptyText = (one: Value | undefined) => one?.is === 'text' && one.text === ''

export const response: Native = (call) => {
  const made = responseTo(call)
  const given = allOf(call.named.get('response') ?? call.args[0])
  // What a handler gives on other ways can't be told; an answer that began as an empty text may be what was not reached.
  const isOpen =
    given.some((one) => partlyKnown(call.tracer).has(one)) ||
    (given.some(isEmptyText) && call.tracer.contract.isUnfinished)
  if (isOpen) partlyKnown(call.tracer).add(made)
  return made
}

function responseTo(call: Call): Value {
  const { tracer, args, named } = call
  // `make_response(show())`, where that gives `(page, 200, headers)`
  const parts = args.length === 1 && args[0]?.is === 'list' ? args[0].items : []
  if (parts.length > 1 && statusOf(parts[1])) return responseTo({ ...call, args: parts })
  const [given = named.get('response'), second] = args
  // `if found is None: found = ''`
  const telling = allOf(given).filter((one) => !isEmptyText(one))
  if (given?.is === 'either' && telling.length > 0)
    return eitherOf(telling.map((one) => responseTo({ ...call, args: [one, ...args.slice(1)] })))
  const isOpen = telling.length === 0 && allOf(given).some((one) => partlyKnown(tracer).has(one))
  const first = isOpen ? unknown : given
  const inner = first && responseIn(first)
  const status = statusOf(named.get('status') ?? second)
  const data: MadeResponse = {
    ...(inner ?? (first && { value: first })),
    ...(status && { status }),
    // `make_response(redirect('/'))` has no body.
    ...((!inner || inner.mediaType) && {
      mediaType:
        plainTextOf(named.get('mimetype') ?? named.get('content_type')) ??
        inner?.mediaType ??
        (first?.is === 'text' ? 'text/html' : 'application/json'),
    }),
  }
  return outside('response', { data })
}
