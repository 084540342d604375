// `extension(Builder builder) { public void AddShop() { … } }`: methods that another type gets.

const block = /^([ \t]*)extension(?=\s*(?:<[^>\n]*>\s*)?\()/gm

/** What such a block is called where it is written as a type: no grammar knows it otherwise. */
export const extensionBlock = '___'

/** Each letter stays in its place. */
export const withExtensionBlocks = (text: string): string => text.replace(block, `$1class ${extensionBlock}`)

const method = /\b(?:public|internal)\s+(?:async\s+)?[\w<>[\],.? ]+\s(\w+)(?:<[\w, ]+>)?\s*\(/g

/** The names of the methods in a file that has such blocks. */
export const extensionMethods = (text: string): string[] =>
  text.search(block) < 0 ? [] : Array.from(text.matchAll(method), ([, name]) => name!)
