const begins = /^#\[cfg\(test\)\]\n(?:#\[.*\n)*(?:pub )?mod \w+ \{$/m
const isItem = /^(?:#|[a-z])/m

/** Tests mostly stand at the end of a file, and are often most of it: they are no part of the program. */
export function withoutTests(text: string): string {
  const found = begins.exec(text)
  const end = found ? found.index + found[0].length : 0
  return found && !isItem.test(text.slice(end)) ? text.slice(0, found.index) : text
}
