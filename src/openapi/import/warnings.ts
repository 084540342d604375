const mostNames = 5

/** Collects what could not be carried over, with the requests that it concerns. */
export class Warnings {
  readonly #found = new Map<string, Set<string>>()
  /** Each subject wants something done. */
  readonly #tasks = new Set<string>()

  add(text: string, subject?: string): void {
    const subjects = this.#found.get(text) ?? new Set()
    this.#found.set(text, subject ? subjects.add(subject) : subjects)
  }

  addTask(text: string, subject: string): void {
    this.#tasks.add(text)
    this.add(text, subject)
  }

  list(): string[] {
    return [...this.#found].map(([text, subjects]) => {
      const shown = this.#tasks.has(text) ? subjects.size : mostNames
      const names = [...subjects].slice(0, shown).join(', ')
      const more = subjects.size - shown
      return names ? `${text}: ${names}${more > 0 ? ` and ${more} more` : ''}.` : `${text}.`
    })
  }
}
