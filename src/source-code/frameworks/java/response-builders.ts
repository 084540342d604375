/*
 * Follows calls on response builders, so that status, body and media type gather in a Built value
 * as the program chains or repeats them. Entries for builders go through `changed`, which merges
 * what one call adds into what was there. Header objects are values under the path
 * `spring.HttpHeaders` with a data record of their own; `note` writes the media type into that
 * record, and typeIn reads it when the headers reach a builder.
 */
import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../../program/natives'
import { type Module, oneOf, outside, plainTextOf, unknown, type Value } from '../../program/values'
import { each } from '../../types/basics'
import { statusOf } from '../status'
import { type Built, built, builtIn, holding, withStatus } from './built-responses'
import { mediaTypeIn } from './media-types'

// Builders of responses are much alike in Spring, Micronaut and JAX-RS, and so are headers that are put together before.

const path = 'spring.HttpHeaders'

/** What such headers say of the type of an answer. */
export function typeIn(value: Value | undefined): Pick<Built, 'mediaType'> {
  const one = oneOf(value)
  // Hands out the record itself and not a copy, which is what lets `note` write through it. For
  // any other value it is a new object, and a write to that is lost.
  return one.is === 'outside' && one.path === path ? (one.data as Pick<Built, 'mediaType'>) : {}
}

const note = (headers: Value | undefined, type: Value | undefined): Value => {
  const mediaType = mediaTypeIn(type)
  if (mediaType) Object.assign(typeIn(headers), { mediaType })
  return unknown
}

const isType = (name: Value | undefined) => /^content-type$/i.test(plainTextOf(name) ?? '')

/** `headers -> headers.setContentType(MediaType.IMAGE_PNG)` */
function filled(tracer: Tracing, fill: Value, module: Module): Value {
  const made = outside(path, { data: {} })
  // Run only for what it does to `made`; its result isn't used.
  tracer.call(fill, [made], module)
  return made
}

/** `builder.entity(car);` changes the builder itself, where that surely comes about. */
const changed =
  (change: (call: Call) => Built): Native =>
  (call) => {
    const before = builtIn(call.self)
    const made = { ...before, ...change(call) }
    // A call under a condition that can't be told must not alter the shared builder. `status(201)`
    // in such a branch returns a value with 201, while the variable keeps what it had.
    if (before && call.tracer.isCertain) Object.assign(before, made)
    return built(made)
  }

/**
 * The key is left out where the type can't be read: an undefined one would wipe out a type set
 * earlier when the objects are merged.
 */
const typed = (type: Value | undefined): Built => {
  const mediaType = mediaTypeIn(type)
  return mediaType ? { mediaType } : {}
}

export const responseBuilders: Knowledge['calls'] = {
  ...each('MediaType.valueOf MediaType.parseMediaType', (({ args }) => args[0]) as Native),
  // Each construction needs a new record, or the types of separate headers would mix.
  HttpHeaders: () => outside(path, { data: {} }),
  ...methodsOf([path], {
    setContentType: ({ self, args }) => note(self, args[0]),
    ...each('set add', (({ self, args: [name, value] }) =>
      isType(name) ? note(self, value) : unknown) as Native),
  }),
  ...methodsOf(['response'], {
    ...each(
      'body entity',
      changed(({ args }) => holding(args[0])),
    ),
    status: changed(({ args }) => withStatus(statusOf(args[0]))),
    ...each(
      'type contentType',
      changed(({ args }) => typed(args[0])),
    ),
    headers: changed(({ args: [given = unknown], tracer, module }) =>
      typeIn(given.is === 'function' ? filled(tracer, given, module) : given),
    ),
    header: changed(({ args: [name, value] }) => (isType(name) ? typed(value) : {})),
    ...each(
      'build location cookie tag eTag lastModified cacheControl allow contentLength',
      ({ self }: Call) => self,
    ),
  }),
}
