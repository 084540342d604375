/*
 * Carries the media type that a program puts into Spring's headers over to the response that is
 * sent with them. Headers are values with a mutable data record, filled by `setContentType`, `set`
 * or `add`, or inside a lambda that is run on new ones. The `headers` and `header` entries then
 * build a new response from the old one and that type, without altering the old one.
 */
import { type Knowledge, methodsOf, type Native, type Tracing } from '../../program/natives'
import { type Module, oneOf, outside, plainTextOf, unknown, type Value } from '../../program/values'
import { each } from '../../types/basics'
import { type Built, built, builtIn } from './built-responses'
import { mediaTypeIn } from './media-types'

// Headers that a program of Spring puts together before it answers: among them, how a file is sent.

const path = 'spring.HttpHeaders'

/** What such headers say of the type of an answer. */
export function typeIn(value: Value | undefined): Pick<Built, 'mediaType'> {
  const one = oneOf(value)
  // The record itself is returned, so that `note` can write into it; other values give a throwaway
  // object.
  return one.is === 'outside' && one.path === path ? (one.data as Pick<Built, 'mediaType'>) : {}
}

const note = (headers: Value | undefined, type: Value | undefined): Value => {
  const mediaType = mediaTypeIn(type)
  // An unreadable type leaves an earlier one in place.
  if (mediaType) Object.assign(typeIn(headers), { mediaType })
  return unknown
}

const isType = (name: Value | undefined) => /^content-type$/i.test(plainTextOf(name) ?? '')

/** `headers -> headers.setContentType(MediaType.IMAGE_PNG)` */
function filled(tracer: Tracing, fill: Value, module: Module): Value {
  const made = outside(path, { data: {} })
  tracer.call(fill, [made], module)
  return made
}

/**
 * The type of the headers is spread last and so wins over that of the response; headers without
 * one add no key and leave it.
 */
const withHeaders: Native = ({ self, args: [given = unknown], tracer, module }) =>
  built({ ...builtIn(self), ...typeIn(given.is === 'function' ? filled(tracer, given, module) : given) })

export const responseHeaders: Knowledge['calls'] = {
  ...each('MediaType.valueOf MediaType.parseMediaType', (({ args }) => args[0]) as Native),
  HttpHeaders: () => outside(path, { data: {} }),
  ...methodsOf([path], {
    setContentType: ({ self, args }) => note(self, args[0]),
    ...each('set add', (({ self, args: [name, value] }) =>
      isType(name) ? note(self, value) : unknown) as Native),
  }),
  ...methodsOf(['response'], {
    headers: withHeaders,
    header: ({ self, args: [name, value] }) => {
      const mediaType = isType(name) ? mediaTypeIn(value) : undefined
      // Spreading undefined adds nothing, so a header other than the content type only copies the
      // response.
      return built({ ...builtIn(self), ...(mediaType && { mediaType }) })
    },
  }),
}
