/*
 * Defaults and checks that the forms for bodies and responses share.
 */
import type { MediaType } from '../../openapi/document'

/**
 * A new object each time, so that no two media types share a schema.
 */
export const newMedia = (): MediaType => ({ schema: { type: 'object', properties: {} } })

/** These carry nothing but their head. */
export const hasNoBody = (status: string): boolean => ['204', '205', '304'].includes(status)

/**
 * In the order of suggestion: the first that isn't there yet fills the form.
 */
export const knownMediaTypes = [
  'application/json',
  'application/xml',
  'text/plain',
  'text/html',
  'multipart/form-data',
  'application/x-www-form-urlencoded',
  'application/octet-stream',
  'text/event-stream',
  'application/x-ndjson',
]

/**
 * `Application/JSON` is the same as `application/json`.
 */
export const isSameMediaType = (one: string, other: string): boolean =>
  one.trim().toLowerCase() === other.trim().toLowerCase()
