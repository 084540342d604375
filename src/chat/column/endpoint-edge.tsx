/*
 * Draws a narrow strip of ticks that opens into a list of the document's operations. The list is
 * derived from the navigation tree, and the same index marks the active operation in the strip and
 * in the list. Pointer, keyboard, focus and click all go through `show`, which owns the one timer,
 * so that a later event overrides a pending one.
 */
import { Route } from 'lucide-react'
import { type KeyboardEvent, useDeferredValue, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { walkTree } from '../../base/tree'
import { navigationTreeOf, useActiveSpec } from '../../documents/active-document/active-spec'
import type { OpenApiDocument } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import type { NavigationNode } from '../../openapi/navigation/node'
import { isSameOperation } from '../../openapi/operation-ref'
import { RequestMark } from '../../request/request-mark'
import { EmptyState } from '../../ui-kit/empty-state'
import './endpoint-edge.css'

/**
 * Up to 80 operations get a tick each; beyond that, several share one.
 */
const mostTicks = 80
const openAfter = 400
const closeAfter = 220

/** Each operation once, at its first place in the navigator; webhooks come last. */
function endpointsOf(document: OpenApiDocument): (EndpointLocation & { id: string })[] {
  const found = new Map<string, EndpointLocation & { id: string }>()
  for (const { node } of walkTree<NonNullable<NavigationNode['metadata']>>([
    navigationTreeOf(document).root,
  ])) {
    const { method, path } = node.metadata ?? {}
    // The tree can hold an operation at more than one place, so method and path identify it and
    // not the node's id. The map keeps the order of insertion, which is the order of the walk.
    const key = `${method} ${path}`
    // Nodes without a method are no operations. An empty path still counts, hence the comparison
    // with undefined.
    if (method && path !== undefined && !found.has(key)) found.set(key, { id: node.id, method, path })
  }
  return [...found.values()]
}

export interface EndpointEdgeProps {
  /** The operation that the user works on. */
  active?: EndpointLocation
  onSelect: (endpoint: EndpointLocation) => void
}

/** A strip with a tick for each operation, which opens the list of them. */
export function EndpointEdge({ active, onSelect }: EndpointEdgeProps) {
  const { t } = useTranslation()
  // Deferred, so that edits to the document are not held up by walking its whole tree again.
  const document = useDeferredValue(useActiveSpec((spec) => spec.whole))
  const endpoints = useMemo(() => (document ? endpointsOf(document) : []), [document])
  const [isOpen, setOpen] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  // A timer that outlives the strip would set state on a component that is gone.
  useEffect(() => () => clearTimeout(timer.current), [])

  // Opens or closes at once, or after a delay in milliseconds if one is given.
  const show = (next: boolean, after?: number) => {
    // This has to come before the early return: a pointer that leaves after 100 ms asks for
    // "closed" while it is still closed, and must yet cancel the opening that waits for 400 ms.
    clearTimeout(timer.current)
    if (next === isOpen) return
    if (after === undefined) setOpen(next)
    else timer.current = setTimeout(setOpen, after, next)
  }
  const activeAt = active ? endpoints.findIndex((endpoint) => isSameOperation(active, endpoint)) : -1
  const ticks = Math.min(endpoints.length, mostTicks)
  // Scales the place in the list to the ticks: with 200 operations and 80 ticks, number 100 lights
  // tick 40 and the last one, 199, lights 79. An empty list never gets to the division, because
  // `activeAt` is -1 then.
  const activeTick = activeAt < 0 ? -1 : Math.floor((activeAt * ticks) / endpoints.length)

  const list = useRef<HTMLUListElement>(null)
  // The list exists only while it is open, so the active entry is looked for after opening, and
  // again when it changes.
  useEffect(() => {
    if (isOpen) list.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' })
  }, [isOpen, activeAt])

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button in it does the same
    <div
      className="kr-endpoint-edge"
      onPointerEnter={() => show(true, openAfter)}
      onPointerLeave={() => show(false, closeAfter)}
      onBlur={({ currentTarget, relatedTarget }) => !currentTarget.contains(relatedTarget) && show(false)}
      onKeyDown={(event: KeyboardEvent) => event.key === 'Escape' && show(false)}
    >
      <button
        type="button"
        aria-label={t('endpointEdge.showEndpointList')}
        aria-expanded={isOpen}
        onClick={() => show(!isOpen)}
      >
        {Array.from({ length: ticks }, (_, tick) => (
          <i key={tick} data-active={tick === activeTick} />
        ))}
      </button>
      {isOpen && (
        <section>
          <header>
            <h3>{t('endpointEdge.endpoints')}</h3>
            <small>{endpoints.length}</small>
          </header>
          {endpoints.length === 0 && (
            <EmptyState size="compact" icon={<Route />} title={t('endpointEdge.noEndpointsYet')} />
          )}
          <ul ref={list}>
            {endpoints.map((endpoint, index) => (
              <li key={endpoint.id}>
                <button
                  type="button"
                  aria-current={index === activeAt ? 'location' : undefined}
                  onClick={() => {
                    onSelect(endpoint)
                    show(false)
                  }}
                >
                  <RequestMark spoken protocol="http" method={endpoint.method} />
                  <span>{endpoint.path}</span>
                </button>
              </li>
            ))}
          </ul>
        </section>
      )}
    </div>
  )
}
