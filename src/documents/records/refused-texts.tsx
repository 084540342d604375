import { createContext, type ReactNode, useContext, useEffect, useRef } from 'react'
import { canonicalJson } from '../../base/canonical-json'
import type { RefusedText } from '../../ui-kit/use-held-text'
import { documentRecords } from './document-records'
import { recordKey } from './record-store'

/** What the records of all fields begin with that are about the same. */
const Place = createContext<string | undefined>(undefined)

interface RefusedTextsProps {
  /** Only the outermost names a document; fields without one around them keep nothing. */
  documentId?: string
  /** What the fields within are about, within what those around are about. */
  of: string
  children: ReactNode
}

/** Gives the texts that the fields within refuse a place to be kept. */
export function RefusedTexts({ documentId, of, children }: RefusedTextsProps) {
  const outer = useContext(Place)
  const place =
    documentId === undefined ? outer && `${outer} ${of}` : recordKey(documentId, 'form', `refused ${of}`)
  return <Place value={place}>{children}</Place>
}

/**
 * What a field refuses, such as half a number, stands in no document. When the application ends before it is mended or
 * given up, the field begins with it the next time.
 *
 * @param name tells the field from the others there
 */
export function useRefusedText(name: string): RefusedText | undefined {
  const place = useContext(Place)
  const key = place && `${place} ${name}`
  /** A field that goes still hands out what was typed a moment ago. */
  const shown = useRef(key)
  useEffect(() => {
    shown.current = key
    return () => {
      shown.current = undefined
      keep(key, undefined)
    }
  }, [key])
  if (!key) return undefined
  return {
    read(value) {
      const kept = documentRecords.get(key) as { basis: string; text: string } | undefined
      return kept?.basis === basisOf(value) ? kept.text : undefined
    },
    keep(text, value) {
      if (shown.current === key) keep(key, text === undefined ? undefined : { basis: basisOf(value), text })
    },
  }
}

const basisOf = (value: unknown) => canonicalJson(value) ?? ''

function keep(key: string | undefined, record: unknown) {
  if (key && (record || documentRecords.get(key))) documentRecords.keep(key, record)
}
