import { type FSWatcher, realpathSync, watch } from 'node:fs'
import { basename, dirname } from 'node:path'

/** Editors delete a file and rename the new one into place: only the state after such a burst counts. */
const quietMs = 200
/** For a folder that is gone or can't be watched. */
const retryMs = 2000

/**
 * Calls back after a file may have changed, appeared or gone. Watches its folder, since a renamed or deleted file
 * takes its own watcher along.
 */
export function watchFile(path: string, onChange: () => void): () => void {
  let watchers: FSWatcher[] = []
  let timer: NodeJS.Timeout | undefined

  const lookAfter = (ms: number) => {
    clearTimeout(timer)
    timer = setTimeout(() => {
      // The folder itself may have been replaced.
      arm()
      onChange()
    }, ms)
    timer.unref()
  }

  const disarm = () => {
    clearTimeout(timer)
    for (const watcher of watchers) watcher.close()
    watchers = []
  }

  const arm = () => {
    disarm()
    // A link changes where it lies, and its text where it points to.
    for (const place of new Set([path, target(path)])) {
      const folder = dirname(place)
      const names: (string | null)[] = [basename(place), basename(folder), null]
      try {
        const watcher = watch(folder, { persistent: false }, (_, name) => {
          if (names.includes(name)) lookAfter(quietMs)
        })
        watcher.on('error', () => lookAfter(retryMs))
        watchers.push(watcher)
      } catch {
        lookAfter(retryMs)
      }
    }
  }

  arm()
  return disarm
}

function target(path: string): string {
  try {
    return realpathSync(path)
  } catch {
    return path
  }
}
