import type { Line } from './line'

/** The requests of a service by channel: what the page sends, and what it is answered. */
type Calls<Requests> = { [C in keyof Requests]: (ask: never) => unknown }

/** What a request of a service sends. */
export type Ask<Requests extends Calls<Requests>, C extends keyof Requests> = Parameters<Requests[C]>[0]

export const minutes = (count: number) => count * 60_000

/** For requests that wait for a person to choose or confirm. */
export const waitsForPerson = minutes(30)
/** A user may allow a request ten minutes, and a run of several minutes is ordinary. */
export const runsLong = minutes(35)

/** Turns the one argument of an operation into the payload `{ [name]: argument }`. */
export const field =
  <Name extends string>(name: Name) =>
  <Value>(value: Value) =>
    ({ [name]: value }) as Record<Name, Value>
export const same = <Value>(value: Value) => value

/**
 * Builds the operations of one service.
 *
 * @param patience how long its requests may take, all of them or some; the others get two minutes
 */
export function operationsOver<Requests extends Calls<Requests>, Events extends object = object>(
  line: Line,
  patience: number | Partial<Record<keyof Requests, number>> = {},
) {
  /** A request: `toPayload` turns the operation's arguments into the one value that travels. */
  function invoker<C extends keyof Requests & string, Args extends unknown[] = []>(
    channel: C,
    toPayload?: (...args: Args) => Ask<Requests, C>,
  ) {
    const limit = typeof patience === 'number' ? patience : (patience[channel] ?? minutes(2))
    return (...args: Args): Promise<ReturnType<Requests[C]>> =>
      new Promise((resolve, reject) => {
        const giveUp = () => {
          // The host had no time yet while it could not be reached.
          if (line.isDown?.()) timer = setTimeout(giveUp, limit)
          else
            reject(
              new Error(
                `Operation timed out (${channel}). It may still be running. Your unsaved edits are retained; check the result before retrying.`,
              ),
            )
        }
        let timer = setTimeout(giveUp, limit)
        // Sent after the calling code yields, so that a payload that can't be built rejects and never throws.
        Promise.resolve()
          .then(() => line.request(channel, toPayload?.(...args)))
          .then((answer) => resolve(answer as ReturnType<Requests[C]>), reject)
          .finally(() => clearTimeout(timer))
      })
  }

  /** An event: answers the function that ends the subscription. */
  function subscriber<C extends keyof Events & string>(channel: C) {
    return (callback: (payload: Events[C]) => void): (() => void) =>
      line.listen(channel, (payload) => callback(payload as Events[C]))
  }

  return { invoker, subscriber }
}
