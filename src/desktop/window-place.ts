import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Protocol } from 'puppeteer-core'
import { isRecord } from '../base/record'
import { writeWhole } from '../host/write-whole'

// The browser itself forgets the place of windows whose address has a dot in its name.

/** Where the window is when it isn't maximised, and whether it is. */
export interface WindowPlace {
  left: number
  top: number
  width: number
  height: number
  isMaximized: boolean
  /** How large everything in it is. */
  zoom?: number
}

const fileIn = (folder: string) => join(folder, 'window.json')

/** Nothing where none is known: the window is worth no error. */
export async function readPlace(folder: string): Promise<WindowPlace | undefined> {
  try {
    const place: unknown = JSON.parse(await readFile(fileIn(folder), 'utf8'))
    const isSound =
      isRecord(place) && [place.left, place.top, place.width, place.height].every(Number.isInteger)
    return isSound ? (place as unknown as WindowPlace) : undefined
  } catch {
    return undefined
  }
}

export const keepPlace = (folder: string, place: WindowPlace): Promise<unknown> =>
  writeWhole(fileIn(folder), JSON.stringify(place)).catch(() => {})

/** What it becomes when the window is now there. A maximised one returns to where it was. */
export function placeAfter(
  before: WindowPlace | undefined,
  { left = 0, top = 0, width = 1440, height = 900, windowState }: Protocol.Browser.Bounds,
): WindowPlace | undefined {
  if (windowState === 'minimized' || windowState === 'fullscreen') return before
  const isMaximized = windowState === 'maximized'
  return isMaximized && before ? { ...before, isMaximized } : { left, top, width, height, isMaximized }
}

/** The browser's arguments for a place. */
export const placing = (place?: WindowPlace): string[] =>
  place
    ? [`--window-size=${place.width},${place.height}`, `--window-position=${place.left},${place.top}`]
    : ['--window-size=1440,900']
