import type { Mark } from '../../code'
import { callText } from '../../sign-in/anonymous/texts'
import { type Given, plain, type Thing } from '../../sign-in/anonymous/things'

export interface Annotated {
  method: readonly Mark[]
  type: readonly Mark[]
}

/** What a request is for. */
export interface Target {
  method: string
  path: string
  /** The path without that of the whole program. */
  below: string
  annotated: Annotated
}

type Question = (target: Target) => unknown

/** What code has asked about the handler of a request: it does the same with all that have the same answers. */
export class Sight {
  readonly #answers = new Map<string, { ask: Question; said: unknown }>()

  constructor(readonly target: Target) {}

  ask<Answer>(question: string, ask: (target: Target) => Answer): Answer {
    const said = ask(this.target)
    this.#answers.set(question, { ask, said })
    return said
  }

  /** A text that a request has of its target; where it is only compared, no more than that is asked. */
  text(of: 'method' | 'path' | 'below'): Thing {
    const whole = () => this.ask(of, (target) => target[of])
    return {
      is: 'plain',
      get value() {
        return whole()
      },
      tells: (name, args) => this.#compared(of, name, args),
    }
  }

  #compared(of: 'method' | 'path' | 'below', name: string, args: Given): Thing | undefined {
    const [one, more] = args
    const said = one?.is === 'plain' && !one.tells && !one.isMissed ? one.value : undefined
    if (more || typeof said !== 'string' || !comparing.test(name)) return undefined
    const holds = this.ask(`${of} ${name} ${said}`, (target) => {
      const found = callText(target[of], name, args)
      return found.is === 'plain' && found.value === true
    })
    return plain(holds)
  }

  isSameFor(target: Target): boolean {
    return [...this.#answers.values()].every(({ ask, said }) => ask(target) === said)
  }

  /** Whether address and annotations make no difference to it; many look at the method to spare `OPTIONS`. */
  get isOfAll(): boolean {
    return [...this.#answers.keys()].every((question) => /^method\b/.test(question))
  }
}

const comparing = /^(?:startsWith|endsWith|contains|equals|equalsIgnoreCase|matches)$/
