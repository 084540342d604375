/** As the document stores it. */
export function normalPath(typed: string): string {
  const path = typed.trim()
  return path === '' || path.startsWith('/') ? path : `/${path}`
}

/** Whether a path can be a key of the document's paths: no address, no query, and every brace belongs to a template. */
export const isRequestPath = (path: string): boolean =>
  path.startsWith('/') && !/^\/\/|:\/\/|[\s?#]/.test(path) && !/[{}]/.test(path.replace(/\{[^{}/]+\}/g, ''))
