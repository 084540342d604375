import { useEffect, useRef, useState } from 'react'
import { errorText } from '../../base/error-text'
import type { UpdateAnswer, UpdateChannel, UpdateState } from '../../bridge/services/auto-update'

type Api = NonNullable<Window['autoUpdateApi']>

/** Follows the host's updater and steers it. In a browser tab there is none: no state, and nothing happens. */
export function useAutoUpdate() {
  const [state, setState] = useState<UpdateState>()
  const [error, setError] = useState<string>()
  const [busy, setBusy] = useState(false)
  const [checked, setChecked] = useState(false)
  const running = useRef(false)

  useEffect(() => {
    const api = window.autoUpdateApi
    if (!api) return
    let told = false
    const stop = api.onStateChanged((pushed) => {
      told = true
      setState(pushed)
    })
    // A state that was pushed meanwhile is newer than this answer.
    api.getState().then(
      (first) => !told && setState(first),
      (reason) => setError(errorText(reason)),
    )
    return () => {
      told = true
      stop()
    }
  }, [])

  async function send(command: (api: Api) => Promise<UpdateAnswer>): Promise<boolean> {
    if (!window.autoUpdateApi) return false
    try {
      const answer = await command(window.autoUpdateApi)
      if ('success' in answer) throw new Error(answer.error || 'Update command failed')
      setState(answer)
      return true
    } catch (reason) {
      setError(errorText(reason))
      return false
    }
  }

  /** A command asked for while another runs is dropped: two clicks are one wish. */
  async function sendAlone(command: (api: Api) => Promise<UpdateAnswer>): Promise<boolean> {
    if (running.current || !window.autoUpdateApi) return false
    running.current = true
    setBusy(true)
    setError(undefined)
    const done = await send(command)
    running.current = false
    setBusy(false)
    return done
  }

  return {
    state,
    error,
    busy,
    /** The user has asked for a check, and got an answer. */
    checked,
    actions: {
      checkNow: async () => {
        if (await sendAlone((api) => api.checkNow())) setChecked(true)
      },
      download: () => sendAlone((api) => api.download()),
      install: () => sendAlone((api) => api.install()),
      setAutoCheck: (enabled: boolean) => sendAlone((api) => api.setAutoCheck(enabled)),
      setAutoDownload: (enabled: boolean) => sendAlone((api) => api.setAutoDownload(enabled)),
      setChannel: (channel: UpdateChannel) => {
        // What was found out holds for the other channel.
        setChecked(false)
        return sendAlone((api) => api.setChannel(channel))
      },
      skipVersion: (version: string) => sendAlone((api) => api.skipVersion(version)),
      cancel: () => send((api) => api.cancel()),
      openDownloadPage: async () => {
        const answer = await window.autoUpdateApi?.openDownloadPage().catch(() => null)
        if (answer !== undefined && !answer?.success) setError('Could not open download page')
      },
    },
  }
}

export type AutoUpdate = ReturnType<typeof useAutoUpdate>
