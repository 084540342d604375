/*
 * Renders the scrolling reference page: an introduction with the guides, then the operations.
 * Everything hangs on the scroll region: the list is built only once that element exists,
 * scrolling in it reports the reached operation to the parent, and the imperative handle moves it
 * on request. Each programmatic scroll calls `startJump` before it moves anything. The measured
 * width decides whether code examples get a column or a drawer.
 */
import { type KeyboardEvent, type Ref, useEffect, useImperativeHandle, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { textOf } from '../base/record'
import { Button } from '../ui-kit/button'
import { FileCode2 } from '../ui-kit/icons'
import { headingAt } from '../ui-kit/markdown/fragment-links'
import { Markdown } from '../ui-kit/markdown/markdown'
import { useText } from './localization'
import { introductionOf } from './model/document-terms'
import type { NavigationGroup } from './model/navigation-groups'
import type { ReferenceOperation } from './model/operations'
import { ownServerUrl } from './model/server-url'
import { MoreAbout } from './more-about'
import { type OperationActions, OperationSection } from './operation/operation-section'
import { OperationList, type OperationListHandle, reach } from './operation-list'
import { ReadingBar } from './reading-bar'
import { Terms } from './terms'
import { useElementWidth } from './use-element-width'
import { useScrollReport } from './use-scroll-report'
import { useViewedDocument } from './viewed-document'

export interface ContentHandle {
  /** Without an operation: to the top. */
  scrollTo(operation: ReferenceOperation | undefined): void
  /** To a heading of the introduction or of a guide; without one to the top. */
  scrollToText(fragment?: string): void
  isAtTop(): boolean
}

interface ContentProps extends OperationActions {
  ref: Ref<ContentHandle>
  operations: ReferenceOperation[]
  guides: NavigationGroup[]
  /** Where the reader begins. */
  selected: ReferenceOperation | undefined
  serverUrl: string
  showCodeExamples: boolean
  onReach: (operationId: string) => void
  /** Given where the navigation is a drawer. */
  onOpenNav?: () => void
}

/** How wide the content must be, in pixels, to have room for programs beside the text. */
export const columnsWidth = 780

export function Content({
  ref,
  operations,
  guides,
  selected,
  serverUrl,
  showCodeExamples,
  onReach,
  onOpenNav,
  ...actions
}: ContentProps) {
  const text = useText()
  const { t } = useTranslation()
  // Shadows the browser's `document`: in this component the name means the API document.
  const document = useViewedDocument()
  const frame = useRef<HTMLDivElement>(null)
  const hasRoom = useElementWidth(frame) >= columnsWidth
  // With examples switched on, a width of 780 gives 'column' and 779 gives 'drawer'. With them off
  // it is undefined at any width.
  const code = showCodeExamples ? (hasRoom ? 'column' : 'drawer') : undefined
  // The operation's own server comes first; the shared one is used only when that is null or
  // undefined.
  const serverUrlOf = (operation: ReferenceOperation) => ownServerUrl(document, operation) ?? serverUrl

  // Not a reference: the list measures it as soon as it is there itself.
  const [region, setRegion] = useState<HTMLElement | null>(null)
  const list = useRef<OperationListHandle>(null)
  // Nothing is reported while the list is not mounted or has not reached an operation.
  const { startJump } = useScrollReport(region, () => {
    const reached = list.current?.getReached()
    if (reached) onReach(reached.id)
  })

  // There is no dependency list, so the handle is rebuilt after each render and its methods see
  // the current `region`.
  useImperativeHandle(ref, () => ({
    scrollTo(operation) {
      startJump()
      if (operation) list.current?.scrollTo(operation)
      else region?.scrollTo({ top: 0 })
    },
    scrollToText(fragment) {
      startJump()
      // Without a fragment, without a region or without a matching heading this is falsy, and the
      // call ends at the top instead.
      const heading = fragment && region && headingAt(region, fragment)
      if (heading) heading.scrollIntoView({ block: 'start' })
      else region?.scrollTo({ top: 0 })
    },
    // Content that fits without scrolling does not count as being at the top: with `scrollHeight`
    // and `clientHeight` both 600 this is false although `scrollTop` is 0.
    isAtTop: () => region !== null && region.scrollTop === 0 && region.scrollHeight > region.clientHeight,
  }))

  // The ref holds the selection of the first render only. It is cleared on first use, so when a
  // new `operations` array runs the effect again, the reader is not thrown back to where they
  // began.
  const begin = useRef(selected)
  useEffect(() => {
    if (!region) return
    const operation = begin.current
    begin.current = undefined
    // The first operation needs no jump: staying at the top leaves the introduction in view.
    if (!operation || operation === operations[0]) return
    startJump()
    list.current?.scrollTo(operation)
  }, [region, operations, startJump])

  /** From the region itself the next key leads into what is being read, not back to the first section that is built. */
  function beginAtReached({ key, shiftKey, target }: KeyboardEvent) {
    const id = list.current?.getReached()?.id
    // Only a forward Tab pressed on the region itself is handled; keys that bubble up from
    // controls inside it keep their normal effect.
    if (key !== 'Tab' || shiftKey || target !== region || id === undefined) return
    // Ids come from the document and may hold quotes or backslashes, which would break the
    // selector unescaped.
    const section = region.querySelector<HTMLElement>(`[data-op-section="${CSS.escape(id)}"]`)
    // A section that starts further down than `reach` below the region's top is not being read
    // yet, so Tab goes its usual way into the introduction.
    if (!section || section.getBoundingClientRect().top > region.getBoundingClientRect().top + reach) return
    // A `tabIndex` of -1 lets a script focus the section without making it a tab stop. The key's
    // default action is not prevented, so the browser then moves on from the section to the first
    // control in it, and `preventScroll` keeps the text where it is.
    section.tabIndex = -1
    section.focus({ preventScroll: true })
  }

  const title = textOf(document.info?.title)
  const introduction = introductionOf(document.info)
  const content = (
    <section
      ref={setRegion}
      className="kre-oas-content"
      aria-label={text('API reference')}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: arrow keys scroll it
      tabIndex={0}
      onKeyDown={beginAtReached}
    >
      <header className="kre-oas-introduction">
        <p className="kre-oas-eyebrow">
          {text('API REFERENCE')} · {t('database.design.endpointCount', { count: operations.length })}
          {actions.onOpenSource && (
            <Button size="xs" leadingIcon={<FileCode2 />} onClick={() => actions.onOpenSource?.()}>
              {text('Edit source')}
            </Button>
          )}
        </p>
        <h1 dir="auto">{title || text('API Documentation')}</h1>
        {introduction && <Markdown className="kre-oas-markdown" text={introduction} />}
        <Terms info={document.info} />
        <MoreAbout docs={document.externalDocs} />
        {guides.map(({ id, label, description = '', externalDocs }) => (
          <section key={id} aria-label={label}>
            <h2 dir="auto">{label}</h2>
            <Markdown className="kre-oas-markdown" text={description} />
            <MoreAbout docs={externalDocs} />
          </section>
        ))}
      </header>
      {region && (
        <OperationList
          ref={list}
          operations={operations}
          region={region}
          renderOperation={(operation, place) => (
            <OperationSection
              key={`${operation.method} ${operation.path}`}
              {...place}
              {...actions}
              operation={operation}
              isLast={operation === operations.at(-1)}
              serverUrl={serverUrlOf(operation)}
              code={code}
            />
          )}
        />
      )}
    </section>
  )
  return (
    <div ref={frame} className="kre-oas-main" data-code={code}>
      {selected && (code === 'drawer' || onOpenNav) && (
        <ReadingBar
          operation={selected}
          serverUrl={serverUrlOf(selected)}
          hasCode={code === 'drawer'}
          onOpenNav={onOpenNav}
        />
      )}
      {content}
    </div>
  )
}
