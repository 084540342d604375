import { keepWritten, writtenInto } from '../../libraries/go'
import type { Contract } from '../../program/contract'
import { valueOfData } from '../../program/data'
import type { Knowledge, Native } from '../../program/natives'
import {
  allOf,
  eitherOf,
  holes,
  type Input,
  list,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { binary, each, string } from '../../types/basics'
import { statusesOf } from '../status'
import { isWriter, statusKept } from './own-chains'
import { writer } from './served'

// What handlers of Go write as their answer.

/** `c.Data(200, "application/json", written)`: bytes are JSON where their type says so, and else a file. */
export function replyWithBytes(
  contract: Contract,
  status: Value | undefined,
  type: Value | undefined,
  bytes: Value | undefined,
): void {
  const mediaType = plainTextOf(type) ?? 'application/octet-stream'
  const one = oneOf(bytes)
  const isMade = one.is === 'outside' && one.path === 'json.text'
  const written = isMade ? (one.data as Value) : (jsonIn([one]) ?? unknown)
  const isJson = /\bjson\b/.test(mediaType)
  replyWith(contract, status, isJson ? written : { is: 'shaped', schema: binary }, mediaType)
}

/** Something is written: JSON that was made before, or text: `fmt.Fprintf(w, "%s", data)`. */
export const written: Native = ({ tracer, args }) => {
  const { contract } = tracer
  // `if err != nil { data = []byte("{}") }` is no other answer.
  const json = args
    .flatMap(allOf)
    .flatMap((one) => (one.is === 'outside' && one.path === 'json.text' ? [one.data as Value] : []))
  const usual = json.filter((one) => !tellsOfError(one))
  // `data: {…}` is a part of a stream.
  const isStream = contract.mediaType === 'text/event-stream'
  if (json.length > 0 && !isStream)
    contract.reply({ value: eitherOf(usual.length > 0 ? usual : json), mediaType: 'application/json' })
  // JSON of which nothing is known is no text: `json.NewEncoder(buffer).Encode(order); w.Write(buffer.B)`.
  else if (/\bjson$/.test(contract.mediaType ?? '')) {
    contract.reply({ value: jsonIn(args) ?? contract.encoded ?? unknown })
    contract.encoded = undefined
  } else contract.reply({ schema: { type: 'string' }, mediaType: contract.mediaType ?? 'text/plain' })
  return unknown
}

/** `data, err = json.Marshal(problem{Error: "broken"})`, once the first try has failed */
const tellsOfError = (value: Value): boolean => {
  const names = [...membersOf(oneOf(value)).keys()]
  return names.some((name) => /err/i.test(name)) && names.every((name) => /err|message|code/i.test(name))
}

/** `w.Write([]byte(`{"status":"ok","version":"` + version + `"}`))` */
function jsonIn(args: readonly Value[]): Value | undefined {
  const said = args.flatMap((one) => textOf(one) ?? [])[0]
  // What stands there between quotes is a text, and elsewhere mostly a number.
  const filled = said
    ?.replace(/"[^"]*"/g, (part) => part.replace(holes, 'text'))
    .replace(/%q/g, '"text"')
    .replace(/%d/g, '0')
    .replace(holes, '0')
  try {
    return filled ? valueOfData(JSON.parse(filled)) : undefined
  } catch {
    return undefined
  }
}

export const encode: Native = ({ tracer, args, self }) => {
  const target = self?.is === 'outside' ? self.data : undefined
  if (keepWritten(target as Value | undefined, outside('json.text', { data: args[0] }))) return unknown
  const place = target as Value | undefined
  // `encode(pool.Get().(*bytes.Buffer))`
  if (!isWriter(place) && (place?.is !== 'outside' || /buf(?:fer)?(?:\(\))?$/i.test(place.path))) {
    tracer.contract.encoded = args[0]
    return unknown
  }
  const isStream = tracer.contract.mediaType === 'text/event-stream'
  const status = tracer.contract.status ? undefined : statusKept(place)
  tracer.contract.reply({
    value: args[0] ?? unknown,
    ...(status && { status }),
    ...(!isStream && { mediaType: 'application/json' }),
  })
  return unknown
}

/** `server.JSON(w, http.StatusOK, user)`, `rest.RenderJSON(w, user)`: whatever package writes it. */
export const writtenByOthers: Native = ({ tracer: { contract }, args }) => {
  const isHanded = (one: Value) => one.is === 'outside' && /^http\.(?:ResponseWriter|Request)$/.test(one.path)
  if (!args.some((one) => one.is === 'outside' && one.path === writer)) return undefined
  const given = args.filter((one) => !isHanded(one))
  const [first, another, ...others] = given
  const status = another && [first, another].find((one) => statusesOf(one).length > 0)
  if (!first || others.length > 0 || (another && !status)) return undefined
  replyWith(contract, status, status === first ? another : first)
  return unknown
}

export function replyWith(
  contract: Contract,
  status: Value | undefined,
  value: Value | undefined,
  mediaType = 'application/json',
): void {
  // A status that the caller passes may be any.
  const known = statusesOf(status)
  const said = known.length > 0 ? known : [status && 'default']
  for (const one of value ? allOf(value) : [undefined])
    for (const status of said)
      contract.reply({ ...(status && { status }), ...(one && { value: one, mediaType }) })
}

/** `csv.NewWriter(w)`, `png.Encode(w, picture)`: what they write is known by their kind alone. */
const writes =
  (mediaType: string, schema: typeof string): Native =>
  ({ tracer: { contract }, args }) => {
    if (!args.some((one) => isWriter(one))) return undefined
    contract.reply({ schema, mediaType: contract.mediaType ?? mediaType })
    return unknown
  }

/** Writers around the one that answers. */
export const streams: NonNullable<Knowledge['calls']> = {
  'csv.NewWriter': writes('text/csv', string),
  'zip.NewWriter': writes('application/zip', binary),
  'tar.NewWriter': writes('application/x-tar', binary),
  'png.Encode': writes('image/png', binary),
  'jpeg.Encode': writes('image/jpeg', binary),
  ...each('gzip.NewWriter gzip.NewWriterLevel bufio.NewWriter', (({ args }) => args[0]) as Native),
  'xml.NewEncoder': ({ args }) => outside('xml.Encoder', { data: args[0] }),
  'xml.Encoder.Encode': ({ tracer, args, self }) => {
    if (self?.is === 'outside' && isWriter(self.data as Value | undefined))
      tracer.contract.reply({ value: args[0] ?? unknown, mediaType: 'application/xml' })
    return unknown
  },
}

/** `page.Execute(w, users)`, `pages.ExecuteTemplate(w, "users", users)` */
export const page: Native = ({ tracer: { contract }, args }) => {
  if (!isWriter(args[0])) return unknown
  contract.reply({ schema: { type: 'string' }, mediaType: contract.mediaType ?? 'text/html' })
  // A page that has read what was sent to it is also there for those who open it.
  contract.showsForm ||= contract.bodyTypes.size > 0
  return unknown
}

const isBare = ({ typed, schema, members }: Input): boolean => !typed && !schema && members.size === 0

/** `io.Copy(w, file)`, and `io.Copy(file, r.Body)`, which takes a file as it comes */
export const copied: Native = (call) => {
  const { contract } = call.tracer
  const [to = unknown, from] = call.args.map(oneOf)
  const kept = isWriter(to) ? writtenInto(from) : undefined
  if (kept) return written({ ...call, args: [kept] })
  // What nobody looks at is no body.
  if (to.is === 'outside' && /^(?:io|ioutil)\.Discard$/.test(to.path)) {
    if (from?.is === 'input' && from.input === contract.body && isBare(from.input))
      contract.bodyTypes.delete('application/json')
    return list([unknown, unknown])
  }
  // JSON that is put together from bytes: what stands in it isn't known.
  if (isWriter(to) && /\bjson$/.test(contract.mediaType ?? '')) contract.reply({ value: unknown })
  else if (isWriter(to))
    contract.reply({ schema: binary, mediaType: contract.mediaType ?? 'application/octet-stream' })
  else if (from?.is === 'input' && from.input === contract.body && !from.input.typed) {
    contract.bodyTypes.delete('application/json')
    contract.bodyAs('application/octet-stream').schema = binary
  } else if (from?.is === 'input') from.input.isPassedOn = true
  return list([unknown, unknown])
}

/** `upgrader.Upgrade(w, r, nil)`: from there on, a WebSocket is open. */
export const upgraded: Native = ({ tracer, args }) => {
  if (!args.some((one) => isWriter(one))) return undefined
  tracer.contract.reply({ status: '101' })
  tracer.contract.isUpgraded ||= tracer.isCertain
  return list([unknown, unknown])
}
