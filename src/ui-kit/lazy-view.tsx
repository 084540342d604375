import { type ComponentType, lazy, useState } from 'react'

export type LazyView<Props> = ComponentType<Props> & { fetch: () => Promise<unknown> }

/**
 * A view whose code loads on demand, or ahead with `fetch`. Code that has already arrived shows at once: behind a
 * placeholder React would hold the view back for a third of a second.
 */
export function lazyView<Props extends object>(
  load: () => Promise<{ default: ComponentType<Props> }>,
): LazyView<Props> {
  let loaded: ComponentType<Props> | undefined
  const fetch = async () => {
    loaded ??= (await load()).default
    return { default: loaded }
  }
  const Later = lazy(fetch) as unknown as ComponentType<Props>
  function View(props: Props) {
    const [Content] = useState(() => loaded ?? Later)
    return <Content {...props} />
  }
  return Object.assign(View, { fetch })
}

/** Loads code in quiet moments, one view after the other. What fails is loaded when somebody opens it. */
export function fetchWhileIdle([next, ...others]: (() => Promise<unknown>)[]): void {
  if (!next || !globalThis.requestIdleCallback) return
  requestIdleCallback(() => {
    const go = () => fetchWhileIdle(others)
    next().then(go, go)
  })
}
