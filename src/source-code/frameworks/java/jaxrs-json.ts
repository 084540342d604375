import type { Usual } from './json-habits'
import { onceAround } from './modules'
import { isBuiltWith, saidInCode } from './packages'

// Servers of JAX-RS write JSON with a package that the build names.

/** The first that a build names holds. */
const writers = (
  [
    [/\bdropwizard(?!\.metrics|-metrics)\b|\bjersey-media-json-jackson\b/, { isCounting: true }],
    [/\bjersey-media-moxy\b/, { omits: 'null', language: 'jaxb' }],
    [/\bjson-binding\b|\b(?:quarkus|resteasy|rest)[\w-]*-jsonb\b|\byasson\b/, { omits: 'null' }],
    [/\bio\.quarkus\b/, {}],
    [/\bresteasy-jackson2?-provider\b|\bjackson-(?:jaxrs|jakarta-rs)-/, { isCounting: true }],
  ] satisfies [RegExp, Usual][]
).map(([words, usual]) => ({ isUsed: isBuiltWith(words), usual }))

/** A list with an element around it is written as a plain one only then. */
const hasPlainLists = saidInCode(/\bJSON_WRAPPER_AS_ARRAY_NAME\s*,\s*true\b/)

export const usualOfJaxrs = onceAround((tracer, file): Usual => {
  const usual: Usual = writers.find(({ isUsed }) => isUsed(tracer, file))?.usual ?? {}
  const isWrapping = usual.language === 'jaxb' && !hasPlainLists(tracer, file)
  return isWrapping ? { ...usual, language: 'jaxb-wrapping' } : usual
})
