import { useCallback, useEffect, useRef } from 'react'

/**
 * Another size lays out everything anew: what stands at the line, so many pixels below the top of the view, is being
 * read and stays there. The browser gives up where styles above it change as well. Answers what puts it there at once,
 * for whoever asks before anything is painted.
 */
export function useKeptPlace(region: HTMLElement, line: number): () => void {
  const restore = useRef(() => {})
  useEffect(() => {
    // Without its padding, which is another in a narrow view.
    const size = () => `${region.firstElementChild?.clientWidth} ${region.clientHeight}`
    const placeOf = (element: Element) =>
      element.getBoundingClientRect().top - region.getBoundingClientRect().top
    let known = size()
    let reading: { element: Element; place: number } | undefined

    const note = () => {
      // Laid out anew, it has scrolled by itself.
      if (size() !== known) return
      const { left, top } = region.getBoundingClientRect()
      const element = document.elementFromPoint(left + region.clientWidth / 2, top + line)
      const isRead = element && element !== region && region.contains(element) && region.scrollTop > 0
      reading = isRead ? { element, place: placeOf(element) } : undefined
    }
    restore.current = () => {
      if (region.clientHeight === 0 || size() === known) return
      known = size()
      if (reading?.element.isConnected) region.scrollTop += placeOf(reading.element) - reading.place
    }
    const sizes = new ResizeObserver(() => restore.current())
    sizes.observe(region)
    region.addEventListener('scroll', note, { passive: true })
    return () => {
      sizes.disconnect()
      region.removeEventListener('scroll', note)
    }
  }, [region, line])
  return useCallback(() => restore.current(), [])
}
