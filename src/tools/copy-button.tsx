/*
 * A button that copies the given text and shows a check mark instead of the copy icon once that
 * has worked.
 */
import { IconButton } from '../ui-kit/icon-button'
import { Check, Copy } from '../ui-kit/icons'
import { useCopy } from '../ui-kit/use-copy'

export function CopyButton({ text, label }: { text: string; label: string }) {
  const { outcome, copy } = useCopy(1400)
  return (
    <IconButton
      icon={outcome === 'copied' ? <Check /> : <Copy />}
      label={label}
      onClick={() => void copy(text)}
    />
  )
}
