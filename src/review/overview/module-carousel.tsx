/*
 * Shows modules as cards, one page at a time, and lets one of them be chosen. The width of the
 * section decides the columns, the columns decide the number of pages, and both the buttons and
 * the wheel set the page. Which module is selected is up to the parent; a press only reports it.
 */
import { type CSSProperties, useEffect, useEffectEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { IconButton } from '../../ui-kit/icon-button'
import { ChevronLeft, ChevronRight } from '../../ui-kit/icons'

interface ModuleCarouselProps {
  /** Without lines while they are counted. */
  modules: readonly { name: string; files: number; lines: number | undefined }[]
  /** Of all of them. */
  lines: number
  selected: string
  onSelect: (module: string) => void
}

const mostColumns = 4
const cardWidth = 190
/** Of the buttons beside the cards. */
const frameWidth = 62

const turnDistance = 45
const turnPauseMs = 350
/** In pixels: a wheel may count in lines or pages. */
const wheelUnits = [1, 16, 300]

/** The parts of a change side by side, a page at a time. */
export function ModuleCarousel({ modules, lines, selected, onSelect }: ModuleCarouselProps) {
  const { t } = useTranslation()
  const region = useRef<HTMLElement>(null)
  const [columns, setColumns] = useState(3)
  const [chosen, setChosen] = useState(0)
  const pages = Math.max(1, Math.ceil(modules.length / columns))
  // Limited here, so that a list that has become shorter never leaves an empty page, even though
  // `chosen` may still point past its end.
  const page = Math.min(chosen, pages - 1)

  useEffect(() => {
    const size = new ResizeObserver(([entry]) => {
      // A width of 650 leaves 588 beside the buttons, room for 3 cards. At least one column is
      // kept, as the number of pages is divided by it.
      const fitting = Math.floor((entry!.contentRect.width - frameWidth) / cardWidth)
      setColumns(Math.min(mostColumns, Math.max(1, fitting)))
    })
    size.observe(region.current!)
    return () => size.disconnect()
  }, [])
  const [shownColumns, setShownColumns] = useState(columns)
  // With other columns the same page number would hold other cards, so the first page is shown
  // again. Setting state while rendering makes React start over at once; the comparison keeps that
  // from going on forever.
  if (shownColumns !== columns) {
    setShownColumns(columns)
    setChosen(0)
  }

  const travelled = useRef(0)
  const turnedAt = useRef(0)
  const turnByWheel = useEffectEvent((event: WheelEvent) => {
    const { deltaX, deltaY, deltaMode, ctrlKey } = event
    const delta = Math.abs(deltaX) > Math.abs(deltaY) ? deltaX : deltaY
    const next = page + Math.sign(delta)
    // Zooming, a wheel that didn't move and a turn beyond either end are left to the browser, so
    // the page can scroll on from there.
    if (ctrlKey || next === page || next < 0 || next >= pages) return
    event.preventDefault()
    // Stands after `preventDefault`, so that what is left of a swipe neither turns another page
    // nor scrolls the document.
    if (event.timeStamp - turnedAt.current < turnPauseMs) return
    if (Math.sign(travelled.current) !== Math.sign(delta)) travelled.current = 0
    // Three lines count as 48 pixels and turn the page at once, while steps of 10 pixels need five
    // events to pass 45.
    travelled.current += delta * (wheelUnits[deltaMode] ?? 1)
    if (Math.abs(travelled.current) < turnDistance) return
    setChosen(next)
    turnedAt.current = event.timeStamp
    travelled.current = 0
  })
  useEffect(() => {
    const element = region.current!
    // Added just once; the effect event still sees the page and the number of pages of the latest
    // render.
    const listener = (event: WheelEvent) => turnByWheel(event)
    // The page's own wheel listeners may not keep it from scrolling.
    element.addEventListener('wheel', listener, { passive: false })
    return () => element.removeEventListener('wheel', listener)
  }, [])

  // The bar in a card is the module's share of all changed lines, 25 of 100 giving 25%. It is
  // never narrower than 3%, so it also shows while lines are uncounted.
  return (
    <section ref={region} className="kr-modules" aria-label={t('qualityReview.modules')}>
      <header>
        <h3>
          {t('qualityReview.modules')} · {modules.length}
        </h3>
        {pages > 1 && (
          <>
            <small aria-live="polite">{t('qualityReview.page', { page: page + 1, total: pages })}</small>
            <IconButton
              icon={<ChevronLeft className="kr-directional" />}
              label={t('qualityReview.previousModules')}
              disabled={page === 0}
              onClick={() => setChosen(page - 1)}
            />
            <IconButton
              icon={<ChevronRight className="kr-directional" />}
              label={t('qualityReview.nextModules')}
              disabled={page === pages - 1}
              onClick={() => setChosen(page + 1)}
            />
          </>
        )}
      </header>
      <div style={{ '--columns': columns } as CSSProperties}>
        {modules.slice(page * columns, (page + 1) * columns).map((module) => (
          <button
            key={module.name}
            type="button"
            aria-pressed={module.name === selected}
            title={module.name}
            onClick={() => onSelect(module.name === selected ? '' : module.name)}
          >
            <bdi>{module.name}</bdi>
            <small>
              {t('qualityReview.fileCount', { count: module.files })}
              {module.lines !== undefined && ` · ${t('qualityReview.lineCount', { count: module.lines })}`}
            </small>
            <i style={{ width: `${Math.max(3, (100 * (module.lines ?? 0)) / Math.max(1, lines))}%` }} />
          </button>
        ))}
      </div>
    </section>
  )
}
