const mostNames = 5

/** Variables that somebody still has to give a value. */
export interface Task {
  text: string
  names: string[]
}

export const taskText = ({ text, names }: Task): string => `${text}: ${names.join(', ')}.`

/** Collects what could not be carried over, with the requests that it concerns. */
export class Warnings {
  /** By text, then by subject: whether a request keeps it beside the document. */
  readonly #found = new Map<string, Map<string, boolean>>()
  /** Each subject wants something done. */
  readonly #tasks = new Set<string>()

  add(text: string, subject = '', isKept = false): void {
    const subjects = this.#found.get(text) ?? new Map()
    this.#found.set(text, subjects.set(subject, isKept))
  }

  addTask(text: string, subject: string, isKept?: boolean): void {
    this.#tasks.add(text)
    this.add(text, subject, isKept)
  }

  /** Those that nothing beside the document has settled. */
  tasks(): Task[] {
    return [...this.#tasks].flatMap((text) => {
      const names = [...this.#found.get(text)!].flatMap(([name, isKept]) => (isKept ? [] : [name]))
      return names.length > 0 ? [{ text, names }] : []
    })
  }

  /** @param keepsRequests leaves out tasks, and what only the document alone can't hold */
  list(keepsRequests = false): string[] {
    return [...this.#found].flatMap(([text, found]) => {
      if (keepsRequests && this.#tasks.has(text)) return []
      const subjects = [...found].flatMap(([subject, isKept]) => (keepsRequests && isKept ? [] : [subject]))
      if (subjects.length === 0) return []
      const named = subjects.filter(Boolean)
      // What is lost for good is told in full.
      const shown = keepsRequests || this.#tasks.has(text) ? named.length : mostNames
      const names = named.slice(0, shown).join(', ')
      const more = named.length - shown
      return names ? `${text}: ${names}${more > 0 ? ` (+${more})` : ''}.` : `${text}.`
    })
  }
}
