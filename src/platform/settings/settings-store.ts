import { create } from 'zustand'
import { reportPersistenceError } from '../persistence-error'
import { type AppSettings, normalizeSettings } from './app-settings'

/** Absent in a browser tab, and in a worker or a test without a page. */
const host = () => globalThis.window?.appSettingsApi

/** Where a browser tab keeps the record. The desktop's host keeps its own. */
const browserKey = 'korrindal.app.settings.v1'

export interface AppSettingsStore {
  settings: AppSettings
  loaded: boolean
  /** The browser could not keep the last save; it lasts until the page closes. */
  saveError: boolean
  load: () => Promise<void>
  /** Rejects on the desktop when the host could not write the record. */
  save: (settings: AppSettings) => Promise<void>
  /** The path of a file that the user chose; null when none was chosen or nobody could be asked. */
  pickFile: (title: string, extensions: string[]) => Promise<string | null>
}

function readFromBrowser(): AppSettings {
  try {
    return normalizeSettings(JSON.parse(localStorage.getItem(browserKey) ?? 'null'))
  } catch {
    return normalizeSettings(null)
  }
}

/** What may be written down: the host seals it, a browser is no place for secrets. Those last until the page closes. */
export function storable(settings: AppSettings): AppSettings {
  if (host()) return settings
  const { proxy, tls } = settings
  return {
    ...settings,
    proxy: { ...proxy, password: '' },
    tls: {
      ...tls,
      clientCertificates: tls.clientCertificates.map((entry) => ({ ...entry, passphrase: '' })),
    },
  }
}

function keepInBrowser(settings: AppSettings): boolean {
  try {
    localStorage.setItem(browserKey, JSON.stringify(storable(settings)))
    return true
  } catch {
    reportPersistenceError()
    return false
  }
}

async function readFromHost(): Promise<AppSettings | null> {
  const answer = await host()!
    .read()
    .catch(() => null)
  return answer?.success ? normalizeSettings(answer.config) : null
}

async function writeToHost(config: AppSettings): Promise<void> {
  const answer = await host()!.write(config)
  if (!answer?.success) throw new Error(answer?.error || 'Settings save failed')
}

/** What the user changed since `shown`, on top of `stored`. */
export function rebase(stored: AppSettings, shown: AppSettings, wanted: AppSettings): AppSettings {
  const fields = Object.keys(wanted) as (keyof AppSettings)[]
  const changed = fields.filter((field) => JSON.stringify(wanted[field]) !== JSON.stringify(shown[field]))
  return { ...stored, ...Object.fromEntries(changed.map((field) => [field, wanted[field]])) }
}

export const useAppSettingsStore = create<AppSettingsStore>()((set, get) => {
  /** Every save waits for the one before it. */
  let saves: Promise<unknown> = Promise.resolve()
  /** Counts loads and saves: only the newest may change the state. */
  let newest = 0
  /** The host has a record that it could not read: what we show are defaults, not the user's choices. */
  let unread = false

  async function store(wanted: AppSettings): Promise<Partial<AppSettingsStore>> {
    if (!host()) return { settings: wanted, saveError: !keepInBrowser(wanted) }
    let settings = wanted
    if (unread) {
      const stored = await readFromHost()
      if (!stored) throw new Error('The stored settings could not be read, so they were not replaced.')
      settings = rebase(stored, get().settings, wanted)
    }
    await writeToHost(settings)
    unread = false
    return { settings, saveError: false }
  }

  return {
    settings: readFromBrowser(),
    loaded: false,
    saveError: false,

    load: async () => {
      const mine = ++newest
      await saves
      if (mine !== newest) return
      const stored = host() ? await readFromHost() : null
      if (mine !== newest) return
      unread = host() !== undefined && stored === null
      set({ settings: stored ?? readFromBrowser(), loaded: true, saveError: false })
    },

    save: (given) => {
      const mine = ++newest
      const wanted = normalizeSettings(given)
      const write = saves.then(async () => {
        const result = await store(wanted)
        if (mine === newest) set({ ...result, loaded: true })
      })
      saves = write.catch(() => {})
      return write
    },

    pickFile: async (title, extensions) => {
      const filters = [{ name: 'Certificate', extensions }]
      const answer = await host()?.pickFile({ title, filters })
      return (answer?.success && answer.filePath) || null
    },
  }
})

/** Settles with the first read of the stored settings, whatever became of it. */
export const settingsLoaded: Promise<void> = host()
  ? useAppSettingsStore.getState().load()
  : Promise.resolve()
