type Workbench = typeof import('./workbench/test-drawer')

let loading: Promise<Workbench> | undefined

/** Loads the debugger's code ahead of its use. One load serves everybody; after a failed one the next call tries again. */
export function prefetchDebugWorkbench(): Promise<Workbench> {
  loading ??= import('./workbench/test-drawer').catch((error) => {
    loading = undefined
    throw error
  })
  return loading
}
