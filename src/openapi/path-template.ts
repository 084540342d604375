/** "{path+}" takes the rest of an address, slashes included. */
const placeholder = /\{([^{}]+?)(\+?)\}/g

/** The parameters that a path has places for, each once. */
export const templateNames = (path: string): string[] => [
  ...new Set(Array.from(path.matchAll(placeholder), ([, name]) => name!)),
]

/** The path with its parameters filled in. A place without a value stays; `textOf` answers what may stand in a URL. */
export const fillTemplate = (path: string, textOf: (name: string) => string | undefined): string =>
  path.replace(placeholder, (place, name: string, rest: string) => {
    const value = textOf(name) ?? place
    return rest ? value.replaceAll('%2F', '/') : value
  })

/**
 * Whether a value leaves nothing of its piece of a path: dots never arrive, and a blank is nothing to many servers. The
 * rest is the path of another operation.
 */
export const isNoPiece = (value: unknown): boolean =>
  typeof value === 'string' && /^(?:\s*|\.\.?)$/.test(value)
