import type { PageDatabase } from '../page-database'

/** A database in memory that outlives its pages. A page that crashes leaves whole batches behind, never half ones. */
export function crashingDatabase(delay = async () => {}) {
  const entries = new Map<string, unknown>()
  return {
    entries,
    /** The database as one page sees it, until that page crashes. */
    connect() {
      let alive = true
      let last = Promise.resolve()
      const database: PageDatabase = {
        keys: async () => [...entries.keys()],
        read: async (keys) => keys.map((key) => structuredClone(entries.get(key))),
        write(changes) {
          const batch = structuredClone(changes)
          const before = last.catch(() => {})
          last = before.then(delay).then(() => {
            if (!alive) return new Promise(() => {})
            for (const [key, value] of batch) {
              if (value === undefined) entries.delete(key)
              else entries.set(key, value)
            }
          })
          return last
        },
      }
      return {
        database,
        crash: () => {
          alive = false
        },
      }
    },
  }
}
