import { type ChildProcess, fork } from 'node:child_process'
import { join } from 'node:path'
import type { MockedDocument, MockOptions, MockRequestRecord, RunningMock } from '../../bridge/services/mock'
import { type MockKeeper, mocksAt } from './mock-line'

/**
 * Mocks in a process of their own, which runs as long as there are any: a busy one, or one of a document that takes long,
 * must not slow what the user does.
 */
export class MockProcess implements MockKeeper {
  #running: { process: ChildProcess; mocks: ReturnType<typeof mocksAt> } | undefined
  #starting = 0

  /**
   * @param onChanged told soon after mocks have started, stopped or been asked, once for a burst
   * @param program the script of the process; it lies beside the built host
   */
  constructor(
    private readonly onChanged: () => void = () => {},
    private readonly program = join(import.meta.dirname, '../mock/main.js'),
  ) {}

  async start(spec: MockedDocument, options: MockOptions): Promise<RunningMock> {
    this.#running ??= this.#fork()
    this.#starting++
    try {
      return await this.#running.mocks.start(spec, options)
    } finally {
      this.#starting--
    }
  }

  async update(documentId: string, spec: MockedDocument): Promise<void> {
    await this.#running?.mocks.update(documentId, spec)
  }

  list = async (): Promise<RunningMock[]> => (await this.#running?.mocks.list()) ?? []

  async stop(id?: string): Promise<void> {
    const running = this.#running
    if (!running) return
    await running.mocks.stop(id)
    const left = await running.mocks.list()
    if (left.length === 0 && this.#starting === 0) this.end()
  }

  async requests(id: string, options?: { limit?: number; clear?: boolean }): Promise<MockRequestRecord[]> {
    if (!this.#running) throw new Error('This mock server has stopped.')
    return this.#running.mocks.requests(id, options)
  }

  /** It ends by itself once nobody is on the line. */
  end(): void {
    if (this.#running?.process.connected) this.#running.process.disconnect()
    this.#running = undefined
  }

  #fork() {
    const started = fork(this.program, {
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    })
    const running = { process: started, mocks: mocksAt(started) }
    started.on('message', (message) => {
      if ((message as { isChanged?: boolean }).isChanged) this.onChanged()
    })
    const onLost = () => {
      running.mocks.lose('The process of the mock servers has ended. Start them again.')
      if (this.#running === running) this.#running = undefined
      this.onChanged()
    }
    started.on('exit', onLost).on('error', onLost)
    return running
  }
}
