import { useTranslation } from 'react-i18next'
import { ContextMenu } from '../../ui-kit/context-menu'
import { copyText } from '../../ui-kit/copy-text'

export interface TerminalMenuPlace {
  x: number
  y: number
  selected: string
  paste(text: string): void
}

interface TerminalMenuProps extends TerminalMenuPlace {
  close: () => void
}

/** The keys that copy and paste elsewhere belong to the running program here: "Copy" would interrupt it. */
export function TerminalMenu({ x, y, selected, paste, close }: TerminalMenuProps) {
  const { t } = useTranslation()
  const items = [
    { label: t('common.text.copy'), disabled: !selected, onSelect: () => void copyText(selected) },
    {
      label: t('common.text.paste'),
      // A clipboard without text has nothing to say here.
      onSelect: () => void navigator.clipboard.readText().then(paste, () => {}),
    },
  ]
  return <ContextMenu open onOpenChange={(open) => !open && close()} x={x} y={y} items={items} />
}
