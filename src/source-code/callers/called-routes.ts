/** A route as far as its callers know it. */
export interface CalledRoute {
  path: string
  /** Where it is added. */
  file: string
  /** Its router, if no code in sight mounts that: it may have a base path of its own. */
  router?: object | undefined
  /** What its path lacks: an unknown beginning, or a setting that may be empty. */
  lacks?: 'beginning' | 'setting' | undefined
}

interface Node {
  parts: Map<string, Node>
  routes: CalledRoute[]
}

export const partsOf = (path: string): string[] => path.toLowerCase().split('/').filter(Boolean)
const variable = ''
const isWord = /^[\w.~@-]+$/
const node = (): Node => ({ parts: new Map(), routes: [] })

/** Words that stand in addresses of all kinds of servers. */
const isCommon =
  /^(?:api|rest|v\d+|index|lists?|get|all|search|status|health|log(?:in|out)|users?|auth|admin|settings|config|info|version|new|add|create|edit|update|delete|save|page|home|static|public|docs?)$/

/** Finds the routes that an address means. */
export class CalledRoutes {
  readonly #root = node()
  readonly #counts = new Map<string, number>()

  constructor(readonly all: readonly CalledRoute[]) {
    for (const route of all) {
      let at = this.#root
      for (const part of partsOf(route.path)) {
        const key = isWord.test(part) ? part : variable
        if (key) this.#counts.set(key, (this.#counts.get(key) ?? 0) + 1)
        const next = at.parts.get(key) ?? node()
        at.parts.set(key, next)
        at = next
      }
      at.routes.push(route)
    }
  }

  /** Those with exactly these parts, where few others have the same words. What is `undefined` may be any part. */
  meant(parts: readonly (string | undefined)[]): CalledRoute[] {
    const found: CalledRoute[] = []
    let steps = 100
    const follow = (at: Node, index: number, said: readonly string[]): void => {
      if (steps-- < 0) return
      if (index === parts.length) {
        if (at.routes.length > 0 && this.#isDistinct(said)) found.push(...at.routes.slice(0, 8))
        return
      }
      const part = parts[index]?.toLowerCase()
      for (const [key, next] of at.parts) {
        if (part === undefined || key === part || key === variable)
          follow(next, index + 1, key && key === part ? [...said, key] : said)
      }
    }
    follow(this.#root, 0, [])
    return found
  }

  #isDistinct(said: readonly string[]): boolean {
    const own = said.filter((part) => !isCommon.test(part))
    const isRare = (part: string) => part.length > 6 && this.#counts.get(part)! <= 3 + this.all.length / 30
    return (said.length > 1 && own.length > 0) || own.some(isRare)
  }
}
