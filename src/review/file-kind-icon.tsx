import {
  Braces,
  Code,
  Cog,
  Component,
  Database,
  FileIcon,
  FileText,
  type Icon,
  Image,
  Palette,
  SquareCode,
  SquareTerminal,
} from '../ui-kit/icons'

interface FileKind {
  kind: string
  color: string
  icon: Icon
}

const other: FileKind = { kind: 'file', color: '#9ca6b4', icon: FileIcon }

const kinds: [extensions: string, FileKind][] = [
  ['js mjs cjs', { kind: 'javascript', color: '#d8b533', icon: SquareCode }],
  ['ts mts cts', { kind: 'typescript', color: '#5698df', icon: SquareCode }],
  ['tsx jsx', { kind: 'react', color: '#43accb', icon: Component }],
  ['py pyw pyi', { kind: 'python', color: '#5c9bd3', icon: SquareCode }],
  ['sh bash zsh fish bat cmd ps1', { kind: 'shell', color: '#58ad85', icon: SquareTerminal }],
  ['json jsonc json5', { kind: 'json', color: '#cfaa4f', icon: Braces }],
  ['css scss sass less', { kind: 'stylesheet', color: '#ad83d4', icon: Palette }],
  ['md mdx txt rst', { kind: 'text', color: '#68a58d', icon: FileText }],
  ['yaml yml toml ini conf config', { kind: 'config', color: '#a58acb', icon: Cog }],
  ['html htm', { kind: 'html', color: '#df8055', icon: Code }],
  ['vue', { kind: 'vue', color: '#53ad89', icon: Component }],
  ['svelte', { kind: 'svelte', color: '#e87c54', icon: Component }],
  ['go', { kind: 'go', color: '#40a6bc', icon: SquareCode }],
  ['rs', { kind: 'rust', color: '#c89070', icon: SquareCode }],
  ['sql sqlite db', { kind: 'database', color: '#6f9cd2', icon: Database }],
  ['svg png jpg jpeg gif webp ico', { kind: 'image', color: '#b980b8', icon: Image }],
  ['java kt swift c h cpp hpp cs rb php xml', { kind: 'code', color: '#d28b72', icon: SquareCode }],
]

const byExtension = new Map(
  kinds.flatMap(([extensions, kind]) => extensions.split(' ').map((extension) => [extension, kind])),
)

export function fileKindOf(path: string): FileKind {
  const extension = /\.([^.\\/]*)$/.exec(path)?.[1]?.toLowerCase()
  return byExtension.get(extension ?? '') ?? other
}

/** Tells files apart at a glance; their names say the rest. */
export function FileKindIcon({ path, size = 15 }: { path: string; size?: number }) {
  const { kind, color, icon: Icon } = fileKindOf(path)
  return (
    <Icon
      {...{ size, color }}
      aria-hidden
      focusable={false}
      data-file-kind={kind}
      style={{ flexShrink: 0 }}
    />
  )
}
