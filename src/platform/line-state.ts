import { useSyncExternalStore } from 'react'
import { i18n } from '../locales/i18n'
import { appToaster } from '../ui-kit/app-toaster'

const follow = (callback: () => void) => window.lineApi?.onChange(callback) ?? (() => {})

/** Whether the program behind the page can't be reached just now. */
export const isLineDown = (): boolean => globalThis.window?.lineApi?.isDown() ?? false

export const useLineDown = (): boolean => useSyncExternalStore(follow, isLineDown)

/** What the host answers; undefined when the line is down, or breaks before. */
export async function unlessLineBreaks<Answer>(ask: () => Promise<Answer>): Promise<Answer | undefined> {
  if (isLineDown()) return undefined
  let stop = () => {}
  const broken = new Promise<undefined>((resolve) => {
    stop = follow(() => isLineDown() && resolve(undefined))
  })
  return Promise.race([ask(), broken]).finally(stop)
}

/** Says on every screen that the line is down, for as long as it is. */
export function tellWhenLineIsDown(): void {
  let notice: string | undefined
  follow(() => {
    if (notice !== undefined) appToaster.dismiss(notice)
    notice = isLineDown()
      ? appToaster.create({
          type: 'error',
          title: i18n.t('shell.line.down'),
          description: i18n.t('shell.line.downText'),
          duration: Number.POSITIVE_INFINITY,
        })
      : undefined
  })
}
