import { create } from 'zustand'
import { granted } from '../bridge/answers'
import type { AiBackend } from '../bridge/services/ai'
import { forgetLimits } from './model-limits'

interface AiBackendState {
  /** Absent until it was read. */
  backend?: AiBackend
  /** The dialog that connects a model is open. */
  isConnecting: boolean
}

/** What answers when the assistant asks, and the way to change it. */
export const useAiBackend = create<AiBackendState>()(() => ({ isConnecting: false }))

export async function readBackend(): Promise<void> {
  takeBackend(window.aiModelApi ? granted(await window.aiModelApi.read()).backend : await backendOfPage())
}

/** Another model may take what the last one refused. */
export function takeBackend(backend: AiBackend): void {
  useAiBackend.setState({ backend })
  forgetLimits()
}

/** In a browser tab the server of the page decides. One that does not say has a service of its own. */
async function backendOfPage(): Promise<AiBackend> {
  const response = await fetch('/api/ai/backend')
  return response.ok ? response.json() : { kind: 'service' }
}

export const connectModel = (): void => useAiBackend.setState({ isConnecting: true })

export const hasModel = (): boolean => useAiBackend.getState().backend?.kind !== 'none'

/** For whatever needs a model: answers whether there is one once the user had the chance to connect it. */
export async function modelConnected(): Promise<boolean> {
  if (!hasModel()) await readBackend().catch(() => {})
  if (hasModel()) return true
  connectModel()
  return new Promise((answer) => {
    const stop = useAiBackend.subscribe(({ isConnecting, backend }) => {
      if (isConnecting) return
      stop()
      answer(backend?.kind !== 'none')
    })
  })
}
