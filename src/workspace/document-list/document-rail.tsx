/*
 * Shows the documents as a column of monograms, split into pages by the height available. The
 * measured height gives the page size, and that together with the asked page gives the slice that
 * is drawn. Paging buttons change only the asked page, while a change of the active document, the
 * order or the page size moves it back to the active one.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/react/shallow'
import { useDocumentStore } from '../../documents/use-document-store'
import { IconButton } from '../../ui-kit/icon-button'
import { ChevronDown, ChevronUp } from '../../ui-kit/icons'
import { documentMonogram } from './document-monogram'
import type { OpenRowMenu } from './use-row-menu'

/** In pixels, from one monogram to the next. */
const pitch = 37

/** The documents as monograms, page by page. */
export function DocumentRail({ documentIds, openMenu }: { documentIds: string[]; openMenu: OpenRowMenu }) {
  const { t } = useTranslation()
  const activeId = useDocumentStore((state) => state.activeId)
  const rail = useRef<HTMLUListElement>(null)
  // Stands in until the layout effect has measured, which happens before the browser paints.
  const [fitting, setFitting] = useState(5)
  useLayoutEffect(() => {
    // A rail 200 pixels high fits floor(200 / 37) = 5; one lower than 37 still counts as 1.
    const measure = () => setFitting(Math.max(1, Math.floor(rail.current!.clientHeight / pitch)))
    measure()
    const sizes = new ResizeObserver(measure)
    sizes.observe(rail.current!)
    return () => sizes.disconnect()
  }, [])

  // At least 1 even for an empty list, because the next line divides by it. Twelve documents with
  // room for five give the last page ceil(12 / 5) - 1 = 2, which holds two.
  const pageSize = Math.max(1, Math.min(fitting, documentIds.length))
  const lastPage = Math.max(0, Math.ceil(documentIds.length / pageSize) - 1)
  const [asked, setAsked] = useState(0)
  // The asked page may lie past the end once documents are gone or more of them fit.
  const page = Math.min(asked, lastPage)
  const shown = documentIds.slice(page * pageSize, (page + 1) * pageSize)

  // The active document comes into view when it, the order or the room changes; paging away from it stays possible.
  const [seen, setSeen] = useState({})
  const circumstances = [activeId, pageSize, ...documentIds].join()
  // Setting state while rendering makes React render again at once; the comparison ends that loop.
  // The initial object equals no string, so the first render also turns to the active document:
  // index 7 with five to a page is page 1.
  if (seen !== circumstances) {
    setSeen(circumstances)
    const activeAt = documentIds.indexOf(activeId ?? '')
    if (activeAt >= 0) setAsked(Math.floor(activeAt / pageSize))
  }

  return (
    <>
      {lastPage > 0 && (
        <IconButton
          icon={<ChevronUp />}
          label={t('shell.sidebar.earlierAria')}
          title={t('shell.sidebar.earlierTitle')}
          disabled={page === 0}
          onClick={() => setAsked(page - 1)}
        />
      )}
      <ul ref={rail} className="kr-document-rail">
        {shown.map((id) => (
          <Monogram key={id} id={id} isActive={id === activeId} openMenu={openMenu} />
        ))}
      </ul>
      {lastPage > 0 && (
        <IconButton
          icon={<ChevronDown />}
          label={t('shell.sidebar.laterAria')}
          title={t('shell.sidebar.laterTitle')}
          disabled={page === lastPage}
          onClick={() => setAsked(page + 1)}
        />
      )}
    </>
  )
}

interface MonogramProps {
  id: string
  isActive: boolean
  openMenu: OpenRowMenu
}

function Monogram({ id, isActive, openMenu }: MonogramProps) {
  // The selector builds a new object at every call, so it is compared by its fields.
  const { name = '', dirty } = useDocumentStore(
    useShallow(({ documents }) => {
      const { name, dirty } = documents.find((document) => document.id === id) ?? {}
      return { name, dirty }
    }),
  )
  return (
    <li>
      <button
        type="button"
        aria-current={isActive}
        aria-label={name}
        title={name}
        data-dirty={dirty}
        onClick={() => void useDocumentStore.getState().select(id)}
        onContextMenu={(event) => {
          event.preventDefault()
          openMenu({ documentId: id, x: event.clientX, y: event.clientY })
        }}
      >
        {documentMonogram(name)}
      </button>
    </li>
  )
}
