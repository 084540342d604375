/** Whether an address fits a pattern of Spring: `/users/**` also means `/users`, and `/**` + `/login` any address that ends so. */
export const fits = (pattern: string, path: string): boolean => patternTest(pattern)(path)

/** The same for many addresses. */
export function patternTest(pattern: string): (path: string) => boolean {
  const source = pattern
    .replace(/[.+^$()|[\]\\]/g, '\\$&')
    .replace(/\/\{\*\w+\}$/, '/**')
    .replace(/\/\*\*$/, '(?:/.@)?')
    .replace(/\/\*\*(?=\/)/g, '(?:/.@)?')
    .replace(/\*\*/g, '.@')
    .replace(/\{[^}]*\}/g, '[^/]+')
    .replace(/\*/g, '[^/]@')
    .replaceAll('@', '*')
  const whole = new RegExp(`^${source}$`)
  return (path) => whole.test(path)
}

/** `/users/*` has all below `/users`, `*.do` all of that name, `/` what no other mapping has. */
export const patternOf = (said: string): string =>
  said === '/'
    ? '/**'
    : said.startsWith('*.')
      ? `/**/${said}`
      : said.replace(/^(?!\/)/, '/').replace(/\/\*$/, '/**')
