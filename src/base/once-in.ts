/** What is looked up again and again, and never changes. */
export function onceIn<Key, Found>(known: Map<Key, Found>, key: Key, find: () => Found): Found {
  const before = known.get(key)
  if (before !== undefined || known.has(key)) return before as Found
  const found = find()
  known.set(key, found)
  return found
}
