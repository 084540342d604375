import { allOf, eitherOf, oneOf, outside, textOf, unknown, type Value } from '../../program/values'
import { statusOf } from '../status'

// What builders of responses have gathered: `ResponseEntity.status(201).body(car)`.

/** What a builder of responses has gathered. */
export interface Built {
  status?: string
  /** It was given one that isn't known. */
  isUntold?: boolean
  value?: Value
  mediaType?: string
}

export const built = (data: Built): Value => outside('response', { data })

/** `new ResponseStatusException(NOT_FOUND)`, which whoever catches errors of that name may keep. */
export const builtError = (maker: string, status: string | undefined, rest?: Built): Value =>
  outside('response', { data: { ...rest, status: status ?? '500' } satisfies Built, maker })

export const builtIn = (value: Value | undefined): Built | undefined => {
  const one = oneOf(value)
  return one.is === 'outside' && one.path === 'response' ? (one.data as Built) : undefined
}

/** What an answer is given to hold: a problem says by itself how it is sent. */
export function holding(value: Value | undefined): Pick<Built, 'value' | 'mediaType'> {
  const { value: held = value ?? unknown, mediaType } = builtIn(value) ?? {}
  return { value: held, ...(mediaType && { mediaType }) }
}

/** `"redirect:/cars"` names no page, but where a browser goes on. */
export const leadsOn = (value: Value | undefined): boolean =>
  textOf(value)?.startsWith('redirect:') === true || builtIn(value)?.status === '302'

/** What only the running program knows says nothing of it. */
export const withStatus = (status: string | undefined): Built =>
  status === undefined ? { isUntold: true } : { status }

/** `ResponseEntity.status(isUp ? OK : SERVICE_UNAVAILABLE)` begins either. */
export const begunWith = (status: Value | undefined, value?: Value): Value =>
  eitherOf(
    allOf(status ?? unknown).map((one) =>
      built({ ...withStatus(statusOf(one)), ...(value && holding(value)) }),
    ),
  )
