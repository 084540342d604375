import type { Usual } from './json-habits'
import { goTogether, onceAround } from './modules'

// Servers of JAX-RS write JSON with a package that the build names.

const isBuild = /(?:^|\/)(?:pom\.xml|build\.gradle(?:\.kts)?|libs\.versions\.toml)$/

/** The first that a build names holds. */
const writers: readonly [RegExp, Usual][] = [
  [
    /\bjersey-media-moxy\b|\bjson-binding\b|\b(?:quarkus|resteasy|rest)[\w-]*-jsonb\b|\byasson\b/,
    { omits: 'null' },
  ],
  [/\bio\.quarkus\b/, {}],
  [
    /\bdropwizard\b|\bjersey-media-json-jackson\b|\bresteasy-jackson2?-provider\b|\bjackson-(?:jaxrs|jakarta-rs)-/,
    { isCounting: true },
  ],
]

export const usualOfJaxrs = onceAround(({ program }, file): Usual => {
  const builds = [...program.settings].flatMap(([path, text]) =>
    isBuild.test(path) && goTogether(program, path, file) ? [text] : [],
  )
  return writers.find(([named]) => builds.some((text) => named.test(text)))?.[1] ?? {}
})
