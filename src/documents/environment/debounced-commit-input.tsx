import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { holdEdit } from '../../editor/pending-edits'
import { TextInput, type TextInputProps } from '../../ui-kit/text-input'

interface DebouncedCommitInputProps extends Omit<TextInputProps, 'onChange' | 'onBlur' | 'defaultValue'> {
  value: string
  onCommit: (value: string) => void
}

const pause = 300

/** A field that hands its text on when the typing pauses, and never later than the user leaves it. */
export function DebouncedCommitInput({ value, onCommit, onKeyDown, ...rest }: DebouncedCommitInputProps) {
  /** Null while the field shows what its owner holds. */
  const [draft, setDraft] = useState<string | null>(null)
  const pending = useRef<string | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const release = useRef<() => void>(undefined)

  const latest = useRef(onCommit)
  useLayoutEffect(() => {
    latest.current = onCommit
  }, [onCommit])
  const commit = useCallback(() => {
    clearTimeout(timer.current)
    release.current?.()
    if (pending.current === null) return
    latest.current(pending.current)
    pending.current = null
    setDraft(null)
  }, [])
  const commitSoon = () => {
    clearTimeout(timer.current)
    timer.current = setTimeout(commit, pause)
  }
  useEffect(() => commit, [commit])

  return (
    <TextInput
      {...rest}
      value={draft ?? value}
      onChange={({ target, nativeEvent }) => {
        pending.current = target.value
        release.current = holdEdit(commit)
        setDraft(target.value)
        // The letters of an input method are no text yet.
        if ((nativeEvent as InputEvent).isComposing) clearTimeout(timer.current)
        else commitSoon()
      }}
      onCompositionEnd={() => pending.current !== null && commitSoon()}
      onBlur={commit}
      onKeyDown={(event) => {
        if (event.key === 'Enter' && !event.nativeEvent.isComposing) commit()
        onKeyDown?.(event)
      }}
    />
  )
}
