import { Code } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../ui-kit/button'
import { ViewerDrawer } from '../drawer'
import { useText } from '../localization'
import type { ReferenceOperation } from '../model/operations'
import { isCalledOverHttp } from '../model/viewer-protocol'
import { CodeExamples } from './code-examples'

interface CodeDrawerProps {
  /** The one that is being read. */
  operation: ReferenceOperation
  serverUrl: string
}

/** A bar that tells where the reader is, and opens the programs for which there is no room beside the text. */
export function CodeDrawer({ operation, serverUrl }: CodeDrawerProps) {
  const text = useText()
  const [isOpen, setIsOpen] = useState(false)
  return (
    <div className="kre-oas-code-bar">
      <span dir="auto">{operation.summary}</span>
      <Button
        size="xs"
        variant="ghost"
        leadingIcon={<Code />}
        disabled={!isCalledOverHttp(operation.raw)}
        onClick={() => setIsOpen(true)}
      >
        {text('Code')}
      </Button>
      <ViewerDrawer open={isOpen} onClose={() => setIsOpen(false)} label={text('Code examples')} side="right">
        <CodeExamples operation={operation} serverUrl={serverUrl} />
      </ViewerDrawer>
    </div>
  )
}
