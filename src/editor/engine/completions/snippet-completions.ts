import { type CompletionProposal, shortened } from './proposal'

const maxSuggestions = 50

/** The snippets that go with what was typed; those that begin with it come first. */
export function snippetCompletions(prefix: string, snippets: string[]): CompletionProposal[] {
  const typed = prefix.toLowerCase()
  const labelled = snippets.map((text) => ({ text, label: shortened(text.split('\n', 1)[0]!.trim(), 80) }))
  const starting = labelled.filter(({ label }) => label.toLowerCase().startsWith(typed))
  const containing = labelled.filter(({ label }) => label.toLowerCase().indexOf(typed) > 0)
  return [...starting, ...containing].slice(0, maxSuggestions).map(({ text, label }, index) => {
    const lines = text.split('\n').filter((line) => line.trim() !== '').length
    return {
      label,
      detail: lines === 1 ? '1 line' : `${lines} lines`,
      documentation: text,
      insertText: text,
      // What ends a word ends the list, too: else Enter after "data);" would bring a snippet that has these letters.
      filterText: label.replace(/[^\w$. ]+/g, '\\'),
      sortText: String(index).padStart(4, '0'),
      kind: 'snippet',
      deprecated: false,
    }
  })
}
