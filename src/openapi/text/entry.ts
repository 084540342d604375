/** A member of a mapping or an item of a list, by offsets into the text. */
export interface Entry {
  /** A member's name as the parser reads it; undefined for an item. */
  key?: string
  /** Where the key, the dash or the bare item begins. */
  start: number
  /** Where the value may begin: right after the colon or the dash. */
  value: number
  /** After the last character. Comments below that are indented deeper than the entry belong to it. */
  end: number
  /** "? name" on one line and ": value" on another, as YAML writers do with long names. */
  isLong?: boolean
}

export interface Entries {
  kind: 'map' | 'list'
  entries: Entry[]
}
