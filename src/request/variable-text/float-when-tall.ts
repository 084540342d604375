import { type EditorView, ViewPlugin } from '@codemirror/view'

const margin = 8

/**
 * While a focused text needs more lines than its place has, its box floats over whatever follows; nothing moves.
 * @param place keeps the height of one line
 */
export const floatWhenTall = (box: HTMLElement, place: HTMLElement) =>
  ViewPlugin.define((view) => {
    let lower: (() => void) | undefined
    const fit = {
      read: () => view.hasFocus && view.contentHeight > place.clientHeight + 2,
      write(isTall: boolean) {
        if (isTall) lower ??= raise(view, box, place)
        else {
          lower?.()
          lower = undefined
        }
      },
    }
    return {
      update({ focusChanged, geometryChanged }) {
        if (focusChanged || geometryChanged) view.requestMeasure(fit)
      },
      destroy: () => lower?.(),
    }
  })

/** To the browser's top layer, where it stands in the page: an element that changes its parent loses the focus. */
function raise(view: EditorView, box: HTMLElement, place: HTMLElement): () => void {
  const watch = new AbortController()
  const put = () => {
    const { top, bottom, left, width } = place.getBoundingClientRect()
    if (bottom < 0 || top > innerHeight) return view.contentDOM.blur()
    const start = Math.max(margin, left)
    box.style.top = `${Math.max(margin, Math.min(top, innerHeight - margin - box.offsetHeight))}px`
    box.style.left = `${start}px`
    box.style.width = `${Math.min(width, innerWidth - margin - start)}px`
  }

  box.popover = 'manual'
  box.showPopover()
  put()
  const size = new ResizeObserver(put)
  size.observe(box)
  size.observe(place)
  window.addEventListener('scroll', put, { capture: true, passive: true, signal: watch.signal })
  window.addEventListener('resize', put, { signal: watch.signal })
  return () => {
    size.disconnect()
    watch.abort()
    box.popover = null
    box.removeAttribute('style')
  }
}
