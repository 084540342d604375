import { untilReachable } from '../ui-kit/chunk-reload'

const key = 'korrindal.loaded-again'
const pauseMs = 1000
/** What fails for another reason would fail for ever. */
const mostTimes = 10

/** The line broke while the page was loading: it begins again as soon as the host answers. */
export async function loadAgainWhenReachable(): Promise<void> {
  const times = Number(sessionStorage.getItem(key))
  if (times >= mostTimes) return
  await new Promise((done) => setTimeout(done, pauseMs))
  await untilReachable()
  sessionStorage.setItem(key, String(times + 1))
  location.reload()
}

export const hasLoaded = () => sessionStorage.removeItem(key)
