import type { MockedDocument, MockOptions, MockRequestRecord, RunningMock } from '../../bridge/services/mock'
import type { Mock } from './start-mock'

const quietMs = 100

/** The mocks that run. */
export class Mocks {
  readonly #running = new Map<string, Mock>()
  #telling: NodeJS.Timeout | undefined

  /** @param onChanged told soon after mocks have started, stopped or been asked, once for a burst */
  constructor(private readonly onChanged: () => void = () => {}) {}

  async start(spec: MockedDocument, options: MockOptions): Promise<RunningMock> {
    const { startMock } = await import('./start-mock')
    const mock = await startMock(spec, options, () => this.#tell())
    const described = mock.describe()
    this.#running.set(described.id, mock)
    this.#tell()
    return described
  }

  async list(): Promise<RunningMock[]> {
    return [...this.#running.values()].map((mock) => mock.describe())
  }

  /** Without an id all of them. */
  async stop(id?: string): Promise<void> {
    const stopped = id === undefined ? [...this.#running] : [[id, this.#find(id)] as const]
    for (const [each] of stopped) this.#running.delete(each)
    await Promise.all(stopped.map(([, mock]) => mock.stop()))
    this.#tell()
  }

  /** Lets the mocks of a document answer what it says now. */
  async update(documentId: string, spec: MockedDocument): Promise<void> {
    const mocks = [...this.#running.values()].filter((mock) => mock.describe().documentId === documentId)
    await Promise.all(mocks.map((mock) => mock.update(spec)))
    if (mocks.length > 0) this.#tell()
  }

  /** The last ones, oldest first. */
  async requests(id: string, { limit = 100, clear = false } = {}): Promise<MockRequestRecord[]> {
    const { records } = this.#find(id)
    const last = limit > 0 ? records.slice(-limit) : []
    if (!clear) return last
    records.length = 0
    this.#tell()
    return last
  }

  #find(id: string): Mock {
    const mock = this.#running.get(id)
    if (!mock) throw new Error('This mock server has stopped.')
    return mock
  }

  #tell(): void {
    this.#telling ??= setTimeout(() => {
      this.#telling = undefined
      this.onChanged()
    }, quietMs).unref()
  }
}
