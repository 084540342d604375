import type { Line } from './line'
import { placeOfDrag, sameDrag } from './zoomed-drag'

declare global {
  interface Window {
    /** Files whose paths the desktop shell is looking up, by ticket. */
    korrindalFiles?: Map<string, File[]>
  }
}

/**
 * Pages ask for a file's path without waiting, but only the shell can tell it. So drops and choices of files are
 * held back for the moment the shell needs, and then happen again with the paths known.
 */
export function learnFilePaths(line: Line) {
  const paths = new WeakMap<File, string>()
  const inFlight = new Map<string, File[]>()
  Object.defineProperty(window, 'korrindalFiles', { value: inFlight })
  let tickets = 0

  async function learn(files: File[]) {
    const ticket = String(++tickets)
    inFlight.set(ticket, files)
    try {
      const found = (await line.request('shell:file-paths', { ticket, count: files.length })) as string[]
      files.forEach((file, index) => {
        paths.set(file, found[index] ?? '')
      })
    } catch {
      // Without a path the page reads the file's content instead.
    } finally {
      inFlight.delete(ticket)
    }
  }

  window.addEventListener(
    'drop',
    async (event) => {
      const { dataTransfer } = event
      const { target, clientX, clientY } = placeOfDrag(event)
      const files = [...(dataTransfer?.files ?? [])]
      if (!event.isTrusted || !target || files.length === 0) return
      event.preventDefault()
      event.stopImmediatePropagation()
      // The transfer empties itself once this handler has returned.
      const copy = new DataTransfer()
      for (const file of files) copy.items.add(file)
      await learn([...copy.files])
      target.dispatchEvent(sameDrag(event, 'drop', { dataTransfer: copy, clientX, clientY }))
    },
    { capture: true },
  )

  window.addEventListener(
    'change',
    async (event) => {
      const input = event.target
      if (
        !event.isTrusted ||
        !(input instanceof HTMLInputElement) ||
        input.type !== 'file' ||
        !input.files?.length
      ) {
        return
      }
      event.stopImmediatePropagation()
      await learn([...input.files])
      input.dispatchEvent(new Event('change', { bubbles: true }))
    },
    { capture: true },
  )

  return (file: File | { path?: unknown }): string => {
    if (file instanceof File) {
      const known = paths.get(file)
      if (known !== undefined) return known
    }
    const { path } = file as { path?: unknown }
    return typeof path === 'string' ? path : ''
  }
}
