/**
 * The terminal command that goes to a folder, every character of its name literal. Null for a name with control
 * characters: a terminal takes them for keys, whatever stands around them.
 */
export function changeFolderCommand(folder: string, platform: string): string | null {
  if (/[\u0000-\u001f\u007f]/.test(folder)) return null
  const windows = platform === 'win32'
  if (!(windows ? /["$`“”„[\]]/ : /["$`\\!]/).test(folder)) return `cd "${folder}"`
  return `cd ${windows ? '-LiteralPath ' : ''}${literalWord(folder, platform)}`
}

/** A text as a word of a command that means nothing else. PowerShell takes the typographic quotes for plain ones. */
export const literalWord = (text: string, platform: string): string =>
  platform === 'win32' ? `'${text.replace(/['‘’‚‛]/g, '$&$&')}'` : `'${text.replaceAll("'", `'\\''`)}'`
