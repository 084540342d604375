/**
 * Hands on size changes in the next frame, all of a frame at once. A view that changes sizes while it is told of
 * them would else end in the browser's "ResizeObserver loop" error.
 */
export function installResizeObserverBatching() {
  const isLoopError = (reason: unknown) =>
    /ResizeObserver loop/i.test(String((reason as Error)?.message ?? reason))

  const silence = (event: ErrorEvent | PromiseRejectionEvent) => {
    if (!isLoopError('reason' in event ? event.reason : event.message)) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  window.addEventListener('error', silence, { capture: true })
  window.addEventListener('unhandledrejection', silence, { capture: true })
  if (!window.ResizeObserver) return

  window.ResizeObserver = class extends window.ResizeObserver {
    readonly #pending = new Map<Element, ResizeObserverEntry>()
    #frame = 0

    constructor(callback: ResizeObserverCallback) {
      super((entries) => {
        for (const entry of entries) this.#pending.set(entry.target, entry)
        this.#frame ||= requestAnimationFrame(() => {
          this.#frame = 0
          const batch = [...this.#pending.values()]
          this.#pending.clear()
          if (batch.length === 0) return
          try {
            callback(batch, this)
          } catch (error) {
            if (!isLoopError(error)) throw error
          }
        })
      })
    }

    override unobserve(target: Element) {
      this.#pending.delete(target)
      super.unobserve(target)
    }

    override disconnect() {
      this.#pending.clear()
      cancelAnimationFrame(this.#frame)
      this.#frame = 0
      super.disconnect()
    }
  }
}
