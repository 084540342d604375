import { useState } from 'react'
import { Button } from '../ui-kit/button'
import { IconButton } from '../ui-kit/icon-button'
import { Code, Menu } from '../ui-kit/icons'
import { CodeExamples } from './code/code-examples'
import { ViewerDrawer } from './drawer'
import { useText } from './localization'
import type { ReferenceOperation } from './model/operations'
import { isCalledOverHttp } from './model/viewer-protocol'

interface ReadingBarProps {
  /** The one that is being read. */
  operation: ReferenceOperation
  serverUrl: string
  /** Its programs have no room beside the text. */
  hasCode: boolean
  /** Given where the navigation has none. */
  onOpenNav?: () => void
}

/** Tells in a narrow pane where the reader is, and opens what else stands beside the text. */
export function ReadingBar({ operation, serverUrl, hasCode, onOpenNav }: ReadingBarProps) {
  const text = useText()
  const [isOpen, setIsOpen] = useState(false)
  return (
    <div className="kre-oas-reading-bar">
      {onOpenNav && <IconButton icon={<Menu />} label={text('Open navigation')} onClick={onOpenNav} />}
      <span dir="auto">{operation.summary}</span>
      {hasCode && (
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={<Code />}
          disabled={!isCalledOverHttp(operation.raw)}
          onClick={() => setIsOpen(true)}
        >
          {text('Code')}
        </Button>
      )}
      <ViewerDrawer
        open={isOpen && hasCode}
        onClose={() => setIsOpen(false)}
        label={text('Code examples')}
        side="right"
      >
        <CodeExamples operation={operation} serverUrl={serverUrl} />
      </ViewerDrawer>
    </div>
  )
}
