import { useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import type { CodeToken } from '../../ui-kit/highlight/highlighter'
import type { ColoredPiece, ColorJob } from './color-lines.worker'

type Lines = readonly CodeToken[][]

/** The colours of one text, which arrive from its first line on. */
class ColoredText {
  lines: Lines = []
  isComplete = false
  /** Who shows it, or wants to soon. */
  #listeners = new Set<() => void>()

  constructor(
    readonly code: string,
    readonly language: string,
  ) {}

  follow = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    if (!this.isComplete) ask(this)
    return () => {
      this.#listeners.delete(listener)
      if (this.#listeners.size === 0 && !this.isComplete) giveUp(this)
    }
  }

  take({ lines, isLast }: ColoredPiece): void {
    this.lines = [...this.lines, ...lines]
    this.isComplete = isLast
    for (const listener of this.#listeners) listener()
  }
}

let worker: Worker | undefined
let lastId = 0
const running = new Map<number, ColoredText>()

function ask(text: ColoredText): void {
  if ([...running.values()].includes(text)) return
  if (!worker) {
    worker = new Worker(new URL('./color-lines.worker.ts', import.meta.url), {
      type: 'module',
      name: 'color-lines',
    })
    worker.onmessage = ({ data }: MessageEvent<ColoredPiece>) => {
      const asked = running.get(data.id)
      if (data.isLast) running.delete(data.id)
      asked?.take(data)
    }
  }
  const id = ++lastId
  running.set(id, text)
  worker.postMessage({ id, code: text.code, language: text.language } satisfies ColorJob)
}

function giveUp(text: ColoredText): void {
  for (const [id, other] of running) {
    if (other !== text) continue
    running.delete(id)
    worker?.postMessage({ id, canceled: true } satisfies ColorJob)
  }
  text.lines = []
}

/** Characters: the longest file has room in both its versions. */
const mostKept = 8_000_000
/**
 * The texts that were shown last, the newest at the end: who goes back to a file finds it in colour. Found by the code
 * itself: a longer key would have to be written and read as a whole each time.
 */
const kept = new Map<string, ColoredText>()

export function coloredText(code: string, language: string): ColoredText {
  const known = kept.get(code)
  const text = known?.language === language ? known : new ColoredText(code, language)
  kept.delete(code)
  kept.set(code, text)
  let size = 0
  for (const old of [...kept.keys()].reverse()) {
    size += old.length
    if (size > mostKept && old !== code) kept.delete(old)
  }
  return text
}

/** The tokens of each line, as far as they are known. */
export function useColoredLines(code: string, language: string): Lines {
  const text = useMemo(() => coloredText(code, language), [code, language])
  return useSyncExternalStore(text.follow, () => text.lines)
}

/** Makes the languages of some files ready before the first of them is opened. */
export function prepareColors(languages: Iterable<string>): void {
  for (const language of new Set(languages)) ask(new ColoredText('a', language))
}

/** Longer than this nobody waits for colours. */
const patienceMs = 250

export interface AwaitedText {
  code: string
  /** How many of its lines are to have their colours. */
  lines: number
}

/**
 * Goes on showing the last file until the next one has its colours where it is going to be read: code that appears in
 * black and turns colourful a moment later makes eyes tired. Undefined before the first one.
 */
export function useOnceColored<File extends { awaited: readonly AwaitedText[]; language: string }>(
  next: File,
): File | undefined {
  const texts = next.awaited.map(({ code }) => coloredText(code, next.language))
  const isReady = () =>
    texts.every(({ code, lines, isComplete }, index) => {
      const { lines: wanted } = next.awaited[index]!
      return !code || isComplete || lines.length > wanted
    })
  const [shown, setShown] = useState(isReady() ? next : undefined)
  useEffect(() => {
    const show = () => setShown(next)
    if (isReady()) return show()
    const stops = texts.map((text) => text.follow(() => isReady() && show()))
    const timer = setTimeout(show, patienceMs)
    return () => {
      clearTimeout(timer)
      for (const stop of stops) stop()
    }
  }, [next])
  return shown
}
