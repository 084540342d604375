/*
 * Copies the given code and reports the outcome twice: by icon and label on the button, and by a
 * status text for screen readers.
 */
import { IconButton } from '../../ui-kit/icon-button'
import { Check, Copy } from '../../ui-kit/icons'
import { useCopy } from '../../ui-kit/use-copy'
import { useText } from '../localization'

export function CopyCodeButton({ code }: { code: string }) {
  const text = useText()
  const { outcome, copy } = useCopy(1600)
  const labels = { idle: 'Copy code', copied: 'Copied', failed: 'Copy failed. Try again.' }
  // The status element is rendered even while idle and empty, because a live region announces
  // reliably only changes made after it exists.
  const reports = { idle: '', copied: 'Copied to clipboard', failed: 'Could not copy to clipboard' }
  return (
    <>
      <IconButton
        className={`kre-oas-copy-button${outcome === 'copied' ? ' is-copied' : ''}`}
        icon={outcome === 'copied' ? <Check /> : <Copy />}
        label={text(labels[outcome])}
        disabled={code === ''}
        onClick={() => copy(code)}
      />
      <span role="status" className="kre-oas-for-screen-readers">
        {outcome !== 'idle' && text(reports[outcome])}
      </span>
    </>
  )
}
