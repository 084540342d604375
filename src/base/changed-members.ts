type Members<Value> = Readonly<Record<string, Value>>

/** What is another value now than before, by name; undefined for what has gone. */
export function changedMembers<Value>(
  before: Members<Value> = {},
  now: Members<Value> = {},
): [name: string, value: Value | undefined][] {
  if (before === now) return []
  return Object.keys({ ...before, ...now })
    .filter((name) => before[name] !== now[name])
    .map((name) => [name, now[name]])
}
