/** Values by key. */
export interface PageDatabase {
  keys(): Promise<string[]>
  /** The values of these keys, in their order; `undefined` where there is none. */
  read(keys: string[]): Promise<unknown[]>
  /** Writes all changes or none; `undefined` removes a key. */
  write(changes: Map<string, unknown>): Promise<void>
}

const storeName = 'entries'

/** Values go into the database sealed, where the page has a seal. What can't be unsealed any more is not there. */
const sealed = (value: unknown): unknown => window.pageSeal?.seal(JSON.stringify(value)) ?? value

function unsealed(value: unknown): unknown {
  const { pageSeal } = window
  if (!pageSeal || !(value instanceof Uint8Array)) return value
  const text = pageSeal.unseal(value)
  return text === undefined ? undefined : JSON.parse(text)
}

/**
 * Local storage reaches the disk seconds later, so a crash takes the last words along, and it holds no large
 * document. A database's transaction is on the disk as soon as it ends.
 */
export function openPageDatabase(name: string): PageDatabase {
  let opening: Promise<IDBDatabase> | undefined
  let database: IDBDatabase | undefined

  const open = () => {
    opening ??= connect(name).then(
      (connection) => {
        connection.onclose = () => {
          opening = undefined
          database = undefined
        }
        database = connection
        return connection
      },
      (error) => {
        opening = undefined
        throw error
      },
    )
    return opening
  }

  return {
    async keys() {
      return (await answer(entriesOf(await open()).getAllKeys())).map(String)
    },
    async read(keys) {
      const entries = entriesOf(await open())
      return Promise.all(keys.map((key) => answer(entries.get(key)).then(unsealed)))
    },
    // An open database is written to at once: a page that is going has no later.
    write: (changes) =>
      database ? writeTo(database, changes) : open().then((connection) => writeTo(connection, changes)),
  }
}

const entriesOf = (database: IDBDatabase) => database.transaction(storeName).objectStore(storeName)

function connect(name: string): Promise<IDBDatabase> {
  const request = indexedDB.open(name, 1)
  request.onupgradeneeded = () => request.result.createObjectStore(storeName)
  return answer(request)
}

function writeTo(database: IDBDatabase, changes: Map<string, unknown>): Promise<void> {
  return new Promise((resolve, reject) => {
    // By itself the browser leaves it to the system when to write: a power cut would take the last half minute.
    const transaction = database.transaction(storeName, 'readwrite', { durability: 'strict' })
    transaction.oncomplete = () => resolve()
    transaction.onabort = () => reject(transaction.error)
    const entries = transaction.objectStore(storeName)
    try {
      for (const [key, value] of changes) {
        if (value === undefined) entries.delete(key)
        else entries.put(sealed(value), key)
      }
    } catch (error) {
      transaction.abort()
      throw error
    }
    // Says that nothing more will come: the browser completes the batch even when the page goes at this moment.
    transaction.commit()
  })
}

const answer = <Value>(request: IDBRequest<Value>) =>
  new Promise<Value>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
