const languages: Record<string, string> = {
  'ts mts cts': 'typescript',
  tsx: 'tsx',
  'js jsx mjs cjs': 'javascript',
  'py pyi': 'python',
  go: 'go',
  rs: 'rust',
  java: 'java',
  'kt kts': 'kotlin',
  'scala sc': 'scala',
  swift: 'swift',
  m: 'objc',
  'c h': 'c',
  'cc cpp cxx hpp hh hxx mm': 'cpp',
  cs: 'csharp',
  php: 'php',
  rb: 'ruby',
  'sh bash zsh': 'shell',
  dart: 'dart',
  'json jsonc': 'json',
  'yaml yml': 'yaml',
  toml: 'toml',
  'ini properties conf cfg': 'ini',
  sql: 'sql',
  'html htm': 'html',
  xml: 'xml',
  css: 'css',
  'graphql gql': 'graphql',
  proto: 'protobuf',
  'clj cljc cljs edn': 'clojure',
  'fs fsi fsx': 'fsharp',
  'ml mli': 'ocaml',
  'ps1 psm1': 'powershell',
  r: 'r',
}

const byExtension = new Map(
  Object.entries(languages).flatMap(([extensions, language]) =>
    extensions.split(' ').map((extension) => [extension, language]),
  ),
)

/** The highlighter's name for it. */
export const languageOfPath = (path: string): string =>
  byExtension.get(/\.([^.]*)$/.exec(path.toLowerCase())?.[1] ?? '') ?? 'plaintext'
