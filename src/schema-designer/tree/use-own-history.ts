import { useCallback, useEffect, useRef } from 'react'
import { sameValue } from '../../openapi/text/same-value'
import type { SchemaTree } from '../model/tree-edits'

const ways = ['past', 'future'] as const
export type Way = (typeof ways)[number]

const longest = 200
/** Forms report every letter: those that follow each other faster are one step. */
const typingPause = 1000

/** The way back through the edits of a schema that is part of no document, and forward again. */
export function useOwnHistory({ root, expanded }: SchemaTree) {
  const steps = useRef({ past: [] as SchemaTree[], future: [] as SchemaTree[] })
  const typing = useRef<{ field: string; at: number }>(undefined)
  const latest = useRef(root)

  const remember = useCallback((before: SchemaTree, field?: string) => {
    const now = performance.now()
    const last = typing.current
    const isContinued = field !== undefined && field === last?.field && now - last.at < typingPause
    const { past } = steps.current
    if (!isContinued) steps.current.past = [...past.slice(1 - longest), before]
    steps.current.future = []
    typing.current = field === undefined ? undefined : { field, at: now }
  }, [])
  /** Takes the latest state of that way; what was shown until now lies the other way. */
  const turn = useCallback((from: Way, shown: SchemaTree): SchemaTree | undefined => {
    const next = steps.current[from].pop()
    if (next) steps.current[from === 'past' ? 'future' : 'past'].push(shown)
    typing.current = undefined
    return next
  }, [])
  useEffect(() => {
    const before = latest.current
    latest.current = root
    if (sameValue(before, root)) return
    // Changed beside the table, by a form or by somebody else: that is a step of its own, unless it goes back.
    const from = ways.find((way) => sameValue(steps.current[way].at(-1)?.root, root))
    if (from) turn(from, { root: before, expanded })
    else remember({ root: before, expanded }, 'beside the table')
  }, [root, expanded, remember, turn])

  return {
    remember,
    turn,
    /** The owner is about to be told: this change is known. */
    expect(next: SchemaTree['root']) {
      latest.current = next
    },
  }
}
