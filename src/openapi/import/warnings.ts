const mostNames = 5

/** Collects what could not be carried over, with the requests that it concerns. */
export class Warnings {
  readonly #found = new Map<string, Set<string>>()

  add(text: string, subject?: string): void {
    const subjects = this.#found.get(text) ?? new Set()
    this.#found.set(text, subject ? subjects.add(subject) : subjects)
  }

  list(): string[] {
    return [...this.#found].map(([text, subjects]) => {
      const names = [...subjects].slice(0, mostNames).join(', ')
      const more = subjects.size - mostNames
      return names ? `${text}: ${names}${more > 0 ? ` and ${more} more` : ''}.` : `${text}.`
    })
  }
}
