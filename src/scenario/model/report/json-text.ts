/** Any value as JSON to read. What holds itself is cut there; what merely stands in two places is written twice. */
export function jsonText(value: unknown): string {
  /** Those around the member that is being written, outermost first. */
  const around: unknown[] = []
  return JSON.stringify(
    value,
    function (this: unknown, _name, member: unknown) {
      while (around.length > 0 && around.at(-1) !== this) around.pop()
      if (typeof member === 'bigint') return String(member)
      if (typeof member !== 'object' || member === null) return member
      if (around.includes(member)) return '[Circular]'
      around.push(member)
      return member
    },
    2,
  )
}
