/** Whether an address fits a pattern of Spring: `/users/**` also means `/users`, and `/**` + `/login` any address that ends so. */
export function fits(pattern: string, path: string): boolean {
  const source = pattern
    .replace(/[.+^$()|[\]\\]/g, '\\$&')
    .replace(/\/\*\*$/, '(?:/.@)?')
    .replace(/\/\*\*(?=\/)/g, '(?:/.@)?')
    .replace(/\*\*/g, '.@')
    .replace(/\{[^}]*\}/g, '[^/]+')
    .replace(/\*/g, '[^/]@')
    .replaceAll('@', '*')
  return new RegExp(`^${source}$`).test(path)
}
