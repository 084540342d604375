/** Each comes with the grammars that it embeds, and only when a text in its language is first shown. */
export const grammars = {
  // Each entry is a function, so nothing is fetched until `loadGrammar` hands it to
  // `loadLanguage`. The path is spelled out in each, as bundlers can only split off an import
  // whose path they can read.
  bash: () => import('shiki/langs/bash.mjs'),
  c: () => import('shiki/langs/c.mjs'),
  clojure: () => import('shiki/langs/clojure.mjs'),
  cpp: () => import('shiki/langs/cpp.mjs'),
  csharp: () => import('shiki/langs/csharp.mjs'),
  css: () => import('shiki/langs/css.mjs'),
  dart: () => import('shiki/langs/dart.mjs'),
  diff: () => import('shiki/langs/diff.mjs'),
  fsharp: () => import('shiki/langs/fsharp.mjs'),
  go: () => import('shiki/langs/go.mjs'),
  graphql: () => import('shiki/langs/graphql.mjs'),
  html: () => import('shiki/langs/html.mjs'),
  http: () => import('shiki/langs/http.mjs'),
  ini: () => import('shiki/langs/ini.mjs'),
  java: () => import('shiki/langs/java.mjs'),
  javascript: () => import('shiki/langs/javascript.mjs'),
  json: () => import('shiki/langs/json.mjs'),
  kotlin: () => import('shiki/langs/kotlin.mjs'),
  'objective-c': () => import('shiki/langs/objective-c.mjs'),
  ocaml: () => import('shiki/langs/ocaml.mjs'),
  php: () => import('shiki/langs/php.mjs'),
  powershell: () => import('shiki/langs/powershell.mjs'),
  protobuf: () => import('shiki/langs/protobuf.mjs'),
  python: () => import('shiki/langs/python.mjs'),
  r: () => import('shiki/langs/r.mjs'),
  ruby: () => import('shiki/langs/ruby.mjs'),
  rust: () => import('shiki/langs/rust.mjs'),
  scala: () => import('shiki/langs/scala.mjs'),
  sql: () => import('shiki/langs/sql.mjs'),
  swift: () => import('shiki/langs/swift.mjs'),
  toml: () => import('shiki/langs/toml.mjs'),
  tsx: () => import('shiki/langs/tsx.mjs'),
  typescript: () => import('shiki/langs/typescript.mjs'),
  xml: () => import('shiki/langs/xml.mjs'),
  yaml: () => import('shiki/langs/yaml.mjs'),
}

/**
 * A key added above widens this type, and the samples of the test must then have it too.
 */
export type Grammar = keyof typeof grammars

/**
 * Keys must be in lower case, for `grammarOf` lowers a name before it looks here. The values are
 * checked against the keys of `grammars`.
 */
const aliases = new Map<string, Grammar>([
  ['node', 'javascript'],
  ['js', 'javascript'],
  ['ts', 'typescript'],
  ['objc', 'objective-c'],
  ['shell', 'bash'],
  ['sh', 'bash'],
  ['console', 'bash'],
  ['curl', 'bash'],
  ['py', 'python'],
  ['rb', 'ruby'],
  ['cs', 'csharp'],
  ['yml', 'yaml'],
  ['jsonc', 'json'],
  ['proto', 'protobuf'],
])

/**
 * Keys of `grammars` go before aliases: "SHELL" becomes "shell", which is no key, and so "bash".
 * `Object.hasOwn` keeps inherited names such as "constructor" from passing as grammars. Spaces are
 * not trimmed, and an unknown name gives undefined.
 */
export function grammarOf(language: string): Grammar | undefined {
  const name = language.toLowerCase()
  return Object.hasOwn(grammars, name) ? (name as Grammar) : aliases.get(name)
}
