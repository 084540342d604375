import { type KeyboardEvent, type RefObject, useMemo, useState } from 'react'
import { flushSync } from 'react-dom'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { type ChatEndpoint, chatEndpoints } from './chat-endpoints'
import type { Draft } from './draft'
import { findMention, type Mention, matchingEndpoints } from './mention'

/** Offers operations after an "@", or all of them where somebody looks around. */
export function useEndpointPicker(draft: Draft, field: RefObject<HTMLTextAreaElement | null>) {
  const [mention, setMention] = useState<Mention | null>(null)
  const [isBrowsing, setBrowsing] = useState(false)
  const [marked, setMarked] = useState(0)
  const isAsked = isBrowsing || mention !== null
  // Read only when somebody asks: a large document has a thousand, and its text may change with each key.
  const document = useActiveSpec((spec) => isAsked && spec.whole)
  const endpoints = useMemo(() => (document ? chatEndpoints(document) : []), [document])
  const hasEndpoints = useActiveSpec((spec) => Object.keys(spec.document?.paths ?? {}).length > 0)
  const query = mention?.query
  const items = useMemo(
    () => (query === undefined ? [] : matchingEndpoints(endpoints, query)),
    [endpoints, query],
  )
  const isOpen = isBrowsing || items.length > 0

  const close = () => {
    setMention(null)
    setBrowsing(false)
    setMarked(0)
  }
  const follow = () => {
    const { value, selectionStart } = field.current!
    // Whoever looks around goes on typing, and needs no "@".
    const from = isBrowsing && mention && mention.start <= selectionStart ? mention.start : undefined
    const next =
      from === undefined
        ? findMention(value, selectionStart)
        : { start: from, query: value.slice(from, selectionStart) }
    if (next?.query !== mention?.query) setMarked(0)
    if (next?.start !== mention?.start || next?.query !== mention?.query) setMention(next)
  }
  function choose({ method, path }: ChatEndpoint) {
    const { value, selectionStart: caret } = field.current!
    const start = mention?.start ?? caret
    const reference = `@${method.toUpperCase()} ${path} `
    flushSync(() => {
      draft.setState({ text: value.slice(0, start) + reference + value.slice(caret) })
      close()
    })
    field.current!.focus()
    field.current!.setSelectionRange(start + reference.length, start + reference.length)
  }

  /** True for a key that was meant for the picker. */
  function takeKey({ key }: KeyboardEvent): boolean {
    if (!isOpen) return false
    const step = key === 'ArrowDown' ? 1 : key === 'ArrowUp' ? -1 : 0
    if (step !== 0) setMarked((marked + step + items.length) % Math.max(1, items.length))
    else if (key === 'Escape') close()
    else if (key === 'Enter' || key === 'Tab') {
      if (!items[marked]) {
        close()
        return false
      }
      choose(items[marked])
    } else return false
    return true
  }
  const browse = () => {
    field.current!.focus()
    setMention(isBrowsing ? null : { start: field.current!.selectionStart, query: '' })
    setMarked(0)
    setBrowsing(!isBrowsing)
  }
  return { isOpen, items, marked, setMarked, follow, choose, takeKey, browse, close, hasEndpoints }
}
