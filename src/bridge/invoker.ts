import type { EventChannel, Events, Payload, Reply, RequestChannel } from './contract'
import type { Line } from './line'

const minutes = (count: number) => count * 60_000

/** These wait for a person to choose or confirm. */
const waitsForPerson = new Set([
  'app-settings:pick-file',
  'protocol:select-proto',
  'quality:choose',
  'quality:write-tests',
  'quality:apply-remediation',
  'quality:revert-remediation',
])
/** A user may allow a request ten minutes, and a run of several minutes is ordinary. */
const runsLong = new Set([
  'quality:run-check',
  'quality:run-checks',
  'protocol:send',
  'session:send',
  'session:finish',
  'a2a:send',
  'scenario:run',
])

function timeoutOf(channel: string): number {
  if (channel.startsWith('code-scan:') || channel.startsWith('ai:chat')) return minutes(35)
  if (channel.startsWith('cloud-hosting:')) return minutes(11)
  if (/dialog|select-folder|open-documents|save-document/.test(channel) || waitsForPerson.has(channel)) {
    return minutes(30)
  }
  return runsLong.has(channel) ? minutes(35) : minutes(2)
}

/** Builds the operations of the service objects. */
export function operationsOver(line: Line) {
  /** A request: `toPayload` turns the operation's arguments into the one value that travels. */
  function invoker<C extends RequestChannel, Args extends unknown[] = []>(
    channel: C,
    toPayload?: (...args: Args) => Payload<C>,
  ) {
    return (...args: Args): Promise<Reply<C>> =>
      new Promise((resolve, reject) => {
        const timer = setTimeout(
          () =>
            reject(
              new Error(
                `Operation timed out (${channel}). It may still be running. Your unsaved edits are retained; check the result before retrying.`,
              ),
            ),
          timeoutOf(channel),
        )
        // Sent after the calling code yields, so that a payload that can't be built rejects and never throws.
        Promise.resolve()
          .then(() => line.request(channel, toPayload?.(...args)))
          .then((answer) => resolve(answer as Reply<C>), reject)
          .finally(() => clearTimeout(timer))
      })
  }

  /** An event: answers the function that ends the subscription. */
  function subscriber<C extends EventChannel>(channel: C) {
    return (callback: (payload: Events[C]) => void): (() => void) =>
      line.listen(channel, (payload) => callback(payload as Events[C]))
  }

  return { invoker, subscriber }
}
