/** The row in which an event happened. */
export function rowAt({ target }: { target: EventTarget }): { id: string; element: HTMLElement } | null {
  const element = (target as Element).closest<HTMLElement>('[role="treeitem"]')
  const id = element?.dataset.nodeId
  return element && id !== undefined ? { id, element } : null
}
