const markPrefix = 'korrindal.chunk-reload.'

/** How the engines and bundlers tell that a part of the program could not be fetched. */
const chunkFailures = [
  /Loading chunk \S+ failed/i,
  /Loading CSS chunk \S+ failed/i,
  /ChunkLoadError/i,
  /Failed to fetch dynamically imported module/i,
  /error loading dynamically imported module/i,
  /Importing a module script failed/i,
  /dynamically imported module could not be loaded/i,
]

function failureText(failure: unknown): string {
  if (!failure) return ''
  if (failure instanceof Error) return `${failure.name} ${failure.message}`
  if (typeof failure === 'string') return failure
  try {
    return JSON.stringify(failure) ?? ''
  } catch {
    return String(failure)
  }
}

/** True for a failed load of code, as after an update while the window stayed open. */
export function isChunkLoadError(failure: unknown): boolean {
  const text = failureText(failure)
  return chunkFailures.some((pattern) => pattern.test(text))
}

/** Notes that the page reloads for this part of the screen; false when it did so already, or can't remember. */
export function markChunkReload(scope: string): boolean {
  try {
    if (sessionStorage.getItem(markPrefix + scope) !== null) return false
    sessionStorage.setItem(markPrefix + scope, String(Date.now()))
    return true
  } catch {
    return false
  }
}

export function forgetChunkReload(scope: string): void {
  try {
    sessionStorage.removeItem(markPrefix + scope)
  } catch {
    // A storage that can't forget didn't remember either.
  }
}

const pauseMs = 1000

/**
 * Resolves when the page could be loaded anew. While the line is down the browser's own page would take its place, and
 * that of all that is open.
 */
export async function untilReachable(onWait?: () => void): Promise<void> {
  while (!(await isReachable())) {
    onWait?.()
    await new Promise((done) => setTimeout(done, pauseMs))
  }
}

const isReachable = () =>
  fetch('/', { cache: 'no-store' }).then(
    ({ status }) => status < 500,
    () => false,
  )
