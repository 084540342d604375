import { onAbort } from '../abort-signals'
import type { Caller } from '../host'

/** Time for another page to say that it has heard. One that sleeps or hangs never does. */
const hearsMs = 3000
/** Time for it to write what is pending. */
const givesWayMs = 20_000

/** What the user has made is worked on by one page at a time, in whatever browser: two would write over each other. */
export class WorkingPage {
  #page: Caller | undefined
  #onHeard = (_caller: Caller) => {}

  is(caller: Caller): boolean {
    return this.#page === caller
  }

  /** False when another page works, and does not go within `patienceMs`. */
  async grant(caller: Caller, patienceMs: number): Promise<boolean> {
    const other = this.#otherThan(caller)
    if (other) {
      await endOf(other, patienceMs)
      if (this.#otherThan(caller)) return false
    }
    this.#page = caller
    return true
  }

  /** The page that works until now writes what is pending and gives way. */
  async takeOver(caller: Caller): Promise<void> {
    const other = this.#otherThan(caller)
    if (other) {
      const heard = new Promise<boolean>((resolve) => {
        this.#onHeard = (page) => page === other && resolve(true)
      })
      other.send('records:give-way', undefined)
      if (await Promise.race([heard, endOf(other, hearsMs)])) await endOf(other, givesWayMs)
    }
    this.#page = caller
  }

  /** A page is about to give way. */
  hears(caller: Caller): void {
    this.#onHeard(caller)
  }

  #otherThan(caller: Caller): Caller | undefined {
    if (this.#page === caller) return undefined
    // Nobody can wait for a line that is broken. What that page has not sent stays in its browser.
    if (this.#page?.isAway) this.#page.leave()
    return this.#page?.gone.aborted ? undefined : this.#page
  }
}

function endOf({ gone }: Caller, patienceMs: number): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, patienceMs)
    onAbort(gone, () => {
      clearTimeout(timer)
      resolve()
    })
  })
}
