/*
 * Gives scripts events and abort signals, made wholly inside the realm. A target calls its own
 * listeners in the order they were added, one after the other and before `dispatchEvent` returns;
 * there is no tree for an event to climb. Signals are such targets, and a controller marks its
 * signal before it tells the listeners.
 */
import { DOMException } from './dom-exception'

export class Event {
  readonly type: string
  readonly bubbles: boolean
  readonly cancelable: boolean
  readonly timeStamp = Date.now()
  target: EventTarget | null = null
  currentTarget: EventTarget | null = null
  defaultPrevented = false
  /** No other listener is to hear of it. */
  isStopped = false

  constructor(
    type: string,
    { bubbles = false, cancelable = false }: { bubbles?: boolean; cancelable?: boolean } = {},
  ) {
    this.type = String(type)
    this.bubbles = Boolean(bubbles)
    this.cancelable = Boolean(cancelable)
  }
  preventDefault(): void {
    // Without `cancelable` this stays false, and `dispatchEvent` goes on to return true.
    this.defaultPrevented = this.cancelable
  }
  stopPropagation(): void {}
  stopImmediatePropagation(): void {
    this.isStopped = true
  }
}

type Listener = ((event: Event) => void) | { handleEvent(event: Event): void }
interface ListenerOptions {
  once?: boolean
  signal?: AbortSignal
}

export class EventTarget {
  readonly #listeners: { type: string; listener: Listener; once: boolean }[] = []

  addEventListener(type: string, listener: Listener | null, options?: ListenerOptions | boolean): void {
    const { once = false, signal } = typeof options === 'object' ? options : {}
    if (!listener || signal?.aborted) return
    // The same function may be added once for each type; a second call changes nothing, not even
    // `once`.
    if (this.#listeners.some((known) => known.type === type && known.listener === listener)) return
    this.#listeners.push({ type, listener, once })
    signal?.addEventListener('abort', () => this.removeEventListener(type, listener))
  }
  removeEventListener(type: string, listener: Listener | null): void {
    const at = this.#listeners.findIndex((known) => known.type === type && known.listener === listener)
    if (at >= 0) this.#listeners.splice(at, 1)
  }
  dispatchEvent(event: Event): boolean {
    event.target = event.currentTarget = this
    // Goes through a copy, since listeners may add or remove some meanwhile, which would shift the
    // places. One that is added now hears only the next event.
    for (const { type, listener, once } of [...this.#listeners]) {
      if (type !== event.type || event.isStopped) continue
      // Taken out before the call, so a listener that dispatches the same type again isn't run
      // twice.
      if (once) this.removeEventListener(type, listener)
      if (typeof listener === 'function') listener.call(this, event)
      else listener.handleEvent(event)
    }
    event.currentTarget = null
    return !event.defaultPrevented
  }
}

export class AbortSignal extends EventTarget {
  aborted = false
  reason: unknown
  onabort: ((event: Event) => void) | null = null

  static abort(reason?: unknown): AbortSignal {
    const { signal, abort } = abortable()
    abort(reason)
    return signal
  }
  static timeout(ms: number): AbortSignal {
    const { signal, abort } = abortable()
    // The reason is named `TimeoutError`, so that a script can tell it from the `AbortError` of a
    // plain abort.
    setTimeout(() => abort(new DOMException('The operation was aborted due to timeout', 'TimeoutError')), ms)
    return signal
  }
  static any(signals: Iterable<AbortSignal>): AbortSignal {
    const { signal, abort } = abortable()
    for (const one of signals) {
      // The first signal to abort gives the reason. Later ones call `abort` too, but it returns
      // early by then.
      if (one.aborted) abort(one.reason)
      else one.addEventListener('abort', () => abort(one.reason), { once: true })
    }
    return signal
  }

  throwIfAborted(): void {
    if (this.aborted) throw this.reason
  }
}

const abortable = () => {
  const controller = new AbortController()
  // Wrapped, because the callers above take `abort` out of the object and call it without its
  // controller.
  return { signal: controller.signal, abort: (reason?: unknown) => controller.abort(reason) }
}

export class AbortController {
  readonly signal = new AbortSignal()

  /**
   * The default also steps in when undefined is passed on, as `AbortSignal.abort()` does.
   */
  abort(reason: unknown = new DOMException('This operation was aborted', 'AbortError')): void {
    const { signal } = this
    if (signal.aborted) return
    // State and reason are set before anybody is called, so listeners can rely on both, and a
    // nested `abort` ends at the check above.
    signal.aborted = true
    signal.reason = reason
    const event = new Event('abort')
    signal.onabort?.(event)
    signal.dispatchEvent(event)
  }
}
