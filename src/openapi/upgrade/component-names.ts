/** Component names as later versions allow them; 2.0 sets no limits ("Page«Pet»"). Maps each old name to its new one. */
export function componentNames(section: unknown): Map<string, string> {
  const names = Object.keys(section ?? {})
  const taken = new Set(names)
  const rename = (name: string): string => {
    if (/^[\w.-]+$/.test(name)) return name
    const base = name.replace(/[^\w.-]+/g, '_').replace(/^_|_$/g, '') || 'component'
    let unique = base
    for (let count = 2; taken.has(unique); count++) unique = `${base}_${count}`
    taken.add(unique)
    return unique
  }
  return new Map(names.map((name) => [name, rename(name)]))
}
