const mostFailures = 3
const restMs = 60_000

export type BreakerState = 'closed' | 'open'

/** Lets the checks rest after they could not be run several times: each try may have cost a quarter of an hour. */
export class CircuitBreaker {
  #failures = 0
  #openUntil = 0

  get state(): BreakerState {
    return performance.now() < this.#openUntil ? 'open' : 'closed'
  }

  /** Tests that fail have run: somebody is just at work on them. */
  note(couldRun: boolean): void {
    this.#failures = couldRun ? 0 : this.#failures + 1
    if (this.#failures < mostFailures) return
    this.#failures = 0
    this.#openUntil = performance.now() + restMs
  }
}
