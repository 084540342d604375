import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { isRecord, type JsonObject } from '../../base/record'
import { sameValue } from '../../openapi/text/same-value'
import { cloneSchema } from '../model/clone-schema'
import {
  type CheckedSchema,
  checkSchemaProp,
  type ReportError,
  report,
  runGuarded,
  type SchemaEditorError,
  schemaSignature,
} from '../model/guard'
import type { SchemaTree } from '../model/tree-edits'

interface Options {
  received: unknown
  /** Whether to look out for owners that change the schema in place. */
  isStrict: boolean
  readOnly: boolean
  defaultExpanded?: Iterable<string>
  onChange: (schema: JsonObject) => void
  onError?: ReportError
  /** Of an owner that shows the schema again later. */
  history?: TreeHistory
}

/** The way back through the edits of a schema, and forward again. */
export interface TreeHistory {
  past: SchemaTree[]
  future: SchemaTree[]
  now?: JsonObject
  typedAt: number
}

export const newHistory = (): TreeHistory => ({ past: [], future: [], typedAt: 0 })

const ways = ['past', 'future'] as const
type Way = (typeof ways)[number]

const longestHistory = 200
/** Forms report every letter: those that follow each other faster are one step. */
const typingPause = 1000

/** The schema that the table works on, and the way back through its edits. */
export function useSchemaTree(options: Options) {
  const { received, isStrict, readOnly, onChange, onError } = options
  const last = useRef<Partial<CheckedSchema>>({})
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(() => new Set(options.defaultExpanded))

  const { root, checked, problems } = useMemo(() => {
    const problems: SchemaEditorError[] = []
    const note = (problem: SchemaEditorError) => problems.push(problem)
    if (!isStrict) return { root: isRecord(received) ? received : {}, problems }
    const checked = checkSchemaProp(received, last.current, note)
    if (!checked.mutated) return { root: checked.schema, checked, problems }
    note({ scope: 'commit', message: 'schema prop was mutated in place, rebuilding the tree' })
    const copy = runGuarded('commit', () => cloneSchema(checked.schema), checked.schema, note)
    return { root: copy, checked, problems }
  }, [received, isStrict, onError])

  useEffect(() => {
    last.current = checked ?? {}
    for (const problem of problems) report(onError, problem)
  }, [checked, problems, onError])

  const [ownHistory] = useState(newHistory)
  const history = useRef(options.history ?? ownHistory)
  history.current.now ??= root
  const remember = useCallback((before: SchemaTree, isTyping: boolean) => {
    const { past, typedAt } = history.current
    const now = isTyping ? Date.now() : 0
    if (now - typedAt > typingPause || !isTyping)
      history.current.past = [...past.slice(1 - longestHistory), before]
    history.current.future = []
    history.current.typedAt = now
  }, [])
  /** Takes the latest state of that way; what was shown until now lies the other way. */
  const turn = useCallback((from: Way, shown: SchemaTree): SchemaTree | undefined => {
    const next = history.current[from].pop()
    if (next) history.current[from === 'past' ? 'future' : 'past'].push(shown)
    history.current.typedAt = 0
    return next
  }, [])
  useEffect(() => {
    const { now = root } = history.current
    if (sameValue(now, root)) return
    history.current.now = root
    // Changed beside the table, by a form or by somebody else: that is a step of its own, unless it goes back.
    const from = ways.find((way) => sameValue(history.current[way].at(-1)?.root, root))
    if (from) turn(from, { root: now, expanded })
    else remember({ root: now, expanded }, true)
  }, [root, expanded, remember, turn])

  function hand(next: SchemaTree) {
    setExpanded(next.expanded)
    if (next.root === root) return
    history.current.now = next.root
    runGuarded(
      'commit',
      () => {
        last.current = { schema: next.root, signature: schemaSignature(next.root) }
        onChange(next.root)
      },
      undefined,
      onError,
    )
  }

  const tree: SchemaTree = { root, expanded }
  return {
    tree,
    setExpanded,
    /** False when there was nothing to change. */
    commit(next: SchemaTree, isTyping: boolean): boolean {
      if (readOnly || next.root === root) return false
      remember(tree, isTyping)
      hand(next)
      return true
    },
    /** Back to the state before the latest edit, or forward again. */
    step(from: Way) {
      const next = readOnly ? undefined : turn(from, tree)
      if (next) hand(next)
    },
  }
}
