import type { ChildProcess } from 'node:child_process'
import { errorText } from '../../base/error-text'
import type { Mocks } from '../mock/mocks'

type Operation = 'start' | 'list' | 'stop' | 'requests'

/** Mocks that may run in another process. */
export type MockKeeper = {
  [Name in Operation]: (...args: Parameters<Mocks[Name]>) => Promise<Awaited<ReturnType<Mocks[Name]>>>
}

interface Ask {
  id: number
  operation: Operation
  args: unknown[]
}

interface Answer {
  id: number
  value?: unknown
  error?: string
}

const perform = async (mocks: Mocks, operation: Operation, args: unknown[]): Promise<unknown> =>
  (mocks[operation] as (...all: unknown[]) => unknown)(...args)

const keeper = (ask: (operation: Operation, args: unknown[]) => Promise<unknown>) =>
  Object.fromEntries(
    (['start', 'list', 'stop', 'requests'] as const).map((operation) => [
      operation,
      (...args: unknown[]) => ask(operation, args),
    ]),
  ) as MockKeeper

/** Mocks that end with this process. */
export const ownMocks = (mocks: Mocks): MockKeeper =>
  keeper((operation, args) => perform(mocks, operation, args))

/** The mocks of the program that has started this process: its user sees them, and they outlive us. */
export function mocksOfHost(): MockKeeper {
  const waiting = new Map<number, (answer: Answer) => void>()
  let lastId = 0
  process.on('message', (answer: Answer) => {
    waiting.get(answer.id)?.(answer)
    waiting.delete(answer.id)
  })
  return keeper(async (operation, args) => {
    const id = ++lastId
    const answer = await new Promise<Answer>((answered) => {
      waiting.set(id, answered)
      process.send!({ id, operation, args } satisfies Ask)
    })
    if (answer.error !== undefined) throw new Error(answer.error)
    return answer.value
  })
}

/** Lets a server that runs in a process of its own use the mocks that run here. */
export function lendMocks(child: ChildProcess, mocks: Mocks): void {
  child.on('message', async (message: Ask | { url: string }) => {
    if (!('operation' in message)) return
    const { id, operation, args } = message
    const answer = await perform(mocks, operation, args).then(
      (value): Answer => ({ id, value }),
      (error): Answer => ({ id, error: errorText(error) }),
    )
    if (child.connected) child.send(answer)
  })
}
