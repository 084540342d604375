/** "pets//1/" as "/pets/1". */
export const normalizeEndpointPath = (text: string): string =>
  `/${text.trim()}`.replace(/\/{2,}/g, '/').replace(/(?<=.)\/$/, '')

export const isParameterSegment = (segment: string): boolean => /^\{.+\}$/.test(segment)

/** "users" of "/v1/users/{id}": what the path is about. */
export const firstPlainSegment = (path: string): string | undefined =>
  path
    .split('/')
    .map((segment) => segment.trim())
    .find((segment) => segment && !segment.startsWith('{') && !/^v\d+$/i.test(segment))
