import type { ChildProcess } from 'node:child_process'
import { errorText } from '../../base/error-text'
import type { Mocks } from './mocks'

type Operation = 'start' | 'update' | 'list' | 'stop' | 'requests'

/** Mocks that may run in another process. */
export type MockKeeper = Pick<Mocks, Operation>

/** The other end of a line between two processes, which may talk of other things on it, too. */
type Line = Pick<ChildProcess | NodeJS.Process, 'send' | 'connected'> & {
  on(event: 'message', listener: (message: unknown) => void): unknown
}

interface Ask {
  ask: number
  operation: Operation
  args: unknown[]
}

interface Answer {
  answered: number
  value?: unknown
  error?: string
}

/** The mocks of the process at the other end. Whoever hears that it is gone calls `lose`. */
export function mocksAt(line: Line): MockKeeper & { lose(reason: string): void } {
  const waiting = new Map<number, (answer: Omit<Answer, 'answered'>) => void>()
  let lastId = 0
  line.on('message', (message) => {
    const { answered, ...answer } = message as Answer
    waiting.get(answered)?.(answer)
    waiting.delete(answered)
  })
  const asking =
    (operation: Operation) =>
    async (...args: unknown[]): Promise<unknown> => {
      const ask = ++lastId
      const { value, error } = await new Promise<Omit<Answer, 'answered'>>((answer) => {
        waiting.set(ask, answer)
        line.send!({ ask, operation, args } satisfies Ask)
      })
      if (error !== undefined) throw new Error(error)
      return value
    }
  return {
    start: asking('start') as MockKeeper['start'],
    update: asking('update') as MockKeeper['update'],
    list: asking('list') as MockKeeper['list'],
    stop: asking('stop') as MockKeeper['stop'],
    requests: asking('requests') as MockKeeper['requests'],
    lose(error) {
      for (const answer of waiting.values()) answer({ error })
      waiting.clear()
    },
  }
}

/** Lets the process at the other end use our mocks. */
export function lendMocks(line: Line, mocks: MockKeeper): void {
  line.on('message', async (message) => {
    const { ask, operation, args } = message as Ask
    if (ask === undefined) return
    const work = mocks[operation] as (...all: unknown[]) => Promise<unknown>
    const answer = await work.apply(mocks, args).then(
      (value) => ({ value }),
      (error) => ({ error: errorText(error) }),
    )
    if (line.connected) line.send!({ answered: ask, ...answer } satisfies Answer)
  })
}
