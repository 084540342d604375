/*
 * Works out the tone, label and detail of the workspace's status. The host is asked after
 * mounting, and its answer moves the state from loading to ready or error; without a host the
 * state stays muted. A line that is down outranks a failed write, and both outrank the host's
 * answer. They hide that answer without changing it, so it shows again once they have passed.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { answered, type WorkspaceHost, workspaceHost } from '../../documents/workspace-host'
import { said } from '../../locales/said'
import { isOwnWindow } from '../../platform/is-desktop'
import { useLineDown } from '../../platform/line-state'
import { useWriteFailure } from '../../platform/persistence-error'

type State = { tone: 'muted' | 'loading' | 'ready' } | { tone: 'error'; reason: string }

/** Whether the host can keep documents. It is asked once. */
export function useWorkspaceStatus(): { tone: State['tone']; text: string; detail: string } {
  const { t } = useTranslation()
  const isDown = useLineDown()
  const [state, setState] = useState<State>({ tone: workspaceHost() ? 'loading' : 'muted' })

  useEffect(() => {
    const host = workspaceHost()
    if (!host) return
    // Keeps an answer that comes after unmounting from setting state.
    let isShown = true
    void askHost(host).then((answer) => isShown && setState(answer))
    return () => {
      isShown = false
    }
  }, [])

  const writeFailure = useWriteFailure()
  if (isDown) return { tone: 'error', text: t('shell.line.short'), detail: t('shell.line.down') }
  if (writeFailure !== undefined)
    return { tone: 'error', text: t('shell.footer.notKept'), detail: said(writeFailure) }
  switch (state.tone) {
    case 'muted':
      return {
        ...state,
        text: t('shell.footer.browserPreview'),
        detail: t('shell.footer.browserPreviewDetail'),
      }
    case 'loading':
      return { ...state, text: t('shell.footer.loading'), detail: t('shell.footer.loadingSpec') }
    case 'ready':
      return {
        ...state,
        text: t('shell.footer.ready'),
        detail: t(isOwnWindow() ? 'shell.footer.readyDetail' : 'shell.footer.readyDetailElsewhere'),
      }
    case 'error':
      return { ...state, text: t('shell.footer.workspaceError'), detail: state.reason }
  }
}

async function askHost(host: WorkspaceHost): Promise<State> {
  // Asked one after the other: the first failure gives the reason, and a question behind it isn't
  // put. The functions are called apart from `host`, so they must not rely on `this`.
  for (const ask of [host.getFilePath, host.getWorkspaceSpec]) {
    const answer = await answered<unknown>(ask())
    if (!answer.success) return { tone: 'error', reason: answer.error }
  }
  return { tone: 'ready' }
}
