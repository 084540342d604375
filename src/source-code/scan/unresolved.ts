import { errorText } from '../../base/error-text'
import type { CodePlace, UnresolvedFinding } from '../../codescan/model/records'

/** What of a project could not be read, and where. */
export class Unresolved {
  /** By place in the code: a route that is mounted several times is reported once. */
  readonly #findings = new Map<string, UnresolvedFinding>()

  get all(): UnresolvedFinding[] {
    return [...this.#findings.values()]
  }

  has(place: string): boolean {
    return this.#findings.has(place)
  }

  add(place: string, finding: UnresolvedFinding): void {
    this.#findings.set(place, finding)
  }

  fail(origin: CodePlace, message: string): void {
    this.add(`${origin.file}:${origin.line}`, { reason: 'not-followed', origin, message })
  }

  /** One finding for all files that have the same fault. */
  failOnce([first, ...others]: readonly CodePlace[], fault: string): void {
    if (!first) return
    const named = others.slice(0, 5).map(({ file }) => file)
    const rest = others.length - named.length
    const names = [...named, ...(rest > 0 ? [`${rest} more`] : [])].join(', ')
    this.fail(first, names ? `${fault} The same holds for ${names}.` : fault)
  }

  /** Whatever fails there costs that and a finding, never the rest. */
  alone(origin: CodePlace, work: () => void): void {
    try {
      work()
    } catch (error) {
      this.fail(origin, errorText(error))
    }
  }
}
