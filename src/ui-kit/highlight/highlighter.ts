import type { GrammarState, HighlighterCore } from 'shiki/core'
import { codeTheme } from './code-theme'
import { type Grammar, grammarOf, grammars } from './grammars'

export interface CodeToken {
  content: string
  /** A CSS colour that follows the theme by itself. */
  color?: string
}

const longestTokenizedCode = 300_000

const look = { theme: codeTheme.name! }

let core: Promise<HighlighterCore | null> | undefined
const loads = new Map<Grammar, Promise<HighlighterCore | null>>()
const ready = new Map<Grammar, HighlighterCore>()
const listeners = new Set<() => void>()

async function createCore(): Promise<HighlighterCore> {
  const [{ createHighlighterCore }, { createJavaScriptRegexEngine }] = await Promise.all([
    import('shiki/core'),
    import('shiki/engine/javascript'),
  ])
  return createHighlighterCore({
    themes: [codeTheme],
    langs: [],
    engine: createJavaScriptRegexEngine({ forgiving: true }),
  })
}

async function loadGrammar(grammar: Grammar): Promise<HighlighterCore | null> {
  core ??= createCore().catch(() => null)
  const highlighter = await core
  await highlighter?.loadLanguage(grammars[grammar])
  // Its patterns are compiled with the first code: a slow machine would use up the time that a line may take.
  highlighter?.codeToTokens('a', { lang: grammar, ...look, tokenizeTimeLimit: 0 })
  if (highlighter) ready.set(grammar, highlighter)
  for (const listener of listeners) listener()
  return highlighter
}

/** The highlighter with that grammar; null when either can't be had. A grammar that failed is tried again. */
function highlighterFor(grammar: Grammar): Promise<HighlighterCore | null> {
  let load = loads.get(grammar)
  if (!load) {
    load = loadGrammar(grammar).catch(() => {
      loads.delete(grammar)
      return null
    })
    loads.set(grammar, load)
  }
  return load
}

function toHtml(highlighter: HighlighterCore, code: string, lang: Grammar): string | null {
  try {
    // Where code scrolls, browsers let the keyboard reach it by themselves.
    return highlighter.codeToHtml(code, {
      lang,
      ...look,
      tabindex: false,
      transformers: [{ pre: leavePlain }],
    })
  } catch {
    return null
  }
}

/** Background and text colour are the page's own. */
function leavePlain(pre: { properties: Record<string, unknown> }) {
  pre.properties.style = undefined
}

/** The code as escaped, coloured HTML (a `pre` element); null without a grammar or after a failure. */
export async function highlightHtml(code: string, language: string): Promise<string | null> {
  const grammar = grammarOf(language)
  const highlighter = grammar && (await highlighterFor(grammar))
  return highlighter ? toHtml(highlighter, code, grammar) : null
}

/** The same at once; null also while the grammar is on its way, which `onGrammarLoaded` tells. */
export function highlightHtmlNow(code: string, language: string): string | null {
  const grammar = grammarOf(language)
  if (!grammar) return null
  const highlighter = ready.get(grammar)
  if (highlighter) return toHtml(highlighter, code, grammar)
  void highlighterFor(grammar)
  return null
}

export function onGrammarLoaded(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** How many grammars are there: changes whenever code can be shown better than before. */
export const loadedGrammars = (): number => ready.size

/** One list of tokens per line of code; null without a grammar, for very long code and after a failure. */
export async function highlightTokens(code: string, language: string): Promise<CodeToken[][] | null> {
  if (!grammarOf(language) || code.length > longestTokenizedCode) return null
  const lines: CodeToken[][] = []
  try {
    for await (const piece of tokenPieces(code, language)) lines.push(...piece)
  } catch {
    return null
  }
  return lines.length > 0 ? lines : null
}

/** The first piece fills a screen: it is waited for. */
const [firstPiece, otherPieces] = [80, 250]
/** No hand has written such a line. */
const longestLine = 5000

/** The same a few lines at a time, for code of any length. Without a grammar there are none. */
export async function* tokenPieces(code: string, language: string): AsyncGenerator<CodeToken[][]> {
  const lang = grammarOf(language)
  const highlighter = lang && (await highlighterFor(lang))
  if (!highlighter) return
  const lines = code.split('\n')
  let grammarState: GrammarState | undefined
  for (let start = 0, end = firstPiece; start < lines.length; start = end, end += otherPieces) {
    const piece = highlighter.codeToTokens(lines.slice(start, end).join('\n'), {
      lang,
      ...look,
      grammarState,
      tokenizeMaxLineLength: longestLine,
    })
    grammarState = piece.grammarState
    yield piece.tokens.map((line) => line.map(({ content, color }) => ({ content, color })))
  }
}
