import { languageOf } from '../../languages/languages'
import { isSettingsFile } from '../../settings-files'
import { isTestFile } from '../../test-files'
import { statementLength } from '../excerpts'
import { definesIn } from './defining-lines'
import { isDocumentation, type ProjectText } from './project-text'

const mostPlaces = 40
const mostInFile = 6
const mostFound = 5000
const longestLine = 220
/** So few are shown with what stands around them, and each to the end of what begins there. */
const few = 4
const around = 3
const longestStatement = 60

interface FoundLine {
  path: string
  line: number
  order: number
}

/** The lines with these words, those first that say what they mean; undefined where there are none. */
export const foundWords = (words: string, files: ProjectText, most = mostPlaces): string | undefined =>
  shownOf(
    linesWith(words, files, (text) => text),
    words,
    files,
    most,
  ) ??
  shownOf(
    linesWith(words, files, (text) => text.toLowerCase()),
    words,
    files,
    most,
  )

function shownOf(
  all: readonly FoundLine[],
  words: string,
  files: ProjectText,
  most: number,
): string | undefined {
  const inFile = new Map<string, number>()
  const chosen = all
    .toSorted((one, other) => one.order - other.order)
    .filter(({ path }) => {
      inFile.set(path, (inFile.get(path) ?? 0) + 1)
      return all.length <= most || inFile.get(path)! <= mostInFile
    })
    .slice(0, most)
  // What may not be shown is not found either: else whoever searches could guess a secret.
  const isShown = ({ path, line }: FoundLine) =>
    files.lines(path)[line - 1]!.toLowerCase().includes(words.toLowerCase())
  const shown = chosen.filter(isShown)
  if (shown.length === 0) return undefined
  const more = all.length - chosen.length
  const inCode = (more > 0 ? all : shown).filter(({ path }) => !isDocumentation(path))
  const isRare = inCode.length <= few
  const write = (one: FoundLine, at: number) => (isRare && at < few ? surrounding : shownLine)(one, files)
  return [...shown.map(write), ...(more > 0 ? [`… and ${more} more places`] : [])].join('\n')
}

function linesWith(words: string, files: ProjectText, plain: (text: string) => string): FoundLine[] {
  const wanted = plain(words)
  const found: FoundLine[] = []
  for (const [at, path] of files.paths.entries()) {
    const text = plain(files.text(path))
    if (!text.includes(wanted)) continue
    for (const [above, line] of text.split('\n').entries()) {
      if (!line.includes(wanted)) continue
      found.push({ path, line: above + 1, order: orderOf(path, line, wanted) + at / files.paths.length })
      // Of a word that stands everywhere, nobody reads all places.
      if (found.length === mostFound) return found
    }
  }
  return found
}

/** Definitions and settings, then what a program does, then what tries it out. */
function orderOf(path: string, line: string, words: string): number {
  // Nobody reads what a tool has put into one line.
  if (isTestFile(path) || line.length > 10 * longestLine) return 4
  if (isDocumentation(path)) return 3
  if (/^\s*(?:\/\/|\/?\*|#(?!\[)|import\b|using\b|use\b|from\b)/.test(line)) return 3
  const isCode = languageOf(path) !== undefined
  if ((isCode && definesIn(line, words) === 2) || isSettingsFile(path)) return 0
  return isCode ? 1 : 2
}

const shownLine = ({ path, line }: FoundLine, files: ProjectText) =>
  `${path}:${line}: ${files.lines(path)[line - 1]!.trim().slice(0, longestLine)}`

function surrounding({ path, line }: FoundLine, files: ProjectText): string {
  const from = Math.max(0, line - 1 - around)
  const own = files.lines(path).slice(line - 1, line - 1 + longestStatement)
  const lines = files.lines(path).slice(from, line + Math.max(around, statementLength(own) - 1))
  return `--- ${path}:${from + 1} ---\n${lines.map((text) => text.slice(0, longestLine)).join('\n')}`
}
