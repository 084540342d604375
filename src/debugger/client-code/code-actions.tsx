/*
 * Offers a text as a download under the given file name or as a copy to the clipboard. After a
 * copy, the button's icon and label confirm it for as long as the hook reports that outcome.
 */
import { useTranslation } from 'react-i18next'
import { downloadText } from '../../platform/files/download'
import { Button } from '../../ui-kit/button'
import { Check, Copy, Download } from '../../ui-kit/icons'
import { useCopy } from '../../ui-kit/use-copy'

interface CodeActionsProps {
  code: string
  fileName: string
  /**
   * Blocks both buttons, for when there is no text worth taking.
   */
  disabled?: boolean
}

/** Takes a text that somebody wants elsewhere. */
export function CodeActions({ code, fileName, disabled }: CodeActionsProps) {
  const { t } = useTranslation()
  const { outcome, copy } = useCopy(1600)
  // Any other outcome, a failed copy included, leaves the button as it was.
  const isCopied = outcome === 'copied'
  return (
    <>
      <Button
        size="xs"
        leadingIcon={<Download />}
        disabled={disabled}
        onClick={() => downloadText(fileName, code)}
      >
        {t('aiChat.cards.clientCode.download')}
      </Button>
      <Button
        size="xs"
        variant="primary"
        disabled={disabled}
        leadingIcon={isCopied ? <Check /> : <Copy />}
        onClick={() => void copy(code)}
      >
        {t(`aiChat.cards.clientCode.${isCopied ? 'copied' : 'copy'}`)}
      </Button>
    </>
  )
}
