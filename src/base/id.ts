/** A random id; base-36 time and random text where the runtime has no secure random source (a page without https). */
export function newId(prefix = ''): string {
  const id = crypto.randomUUID?.() ?? Date.now().toString(36) + Math.random().toString(36).slice(2, 10)
  return prefix + id
}
