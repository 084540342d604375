import { startTransition, useEffect, useRef, useState } from 'react'
import type { ReferenceOperation } from '../model/operations'
import { OperationExport } from '../operation/operation-export'
import { CodeExamples } from './code-examples'

/** How near to the view it must come, in pixels above and below. */
const near = 600

interface CodeColumnProps {
  operation: ReferenceOperation
  serverUrl: string
}

/** The programs of an operation; they are written once the reader comes near. */
export function CodeColumn(props: CodeColumnProps) {
  const column = useRef<HTMLDivElement>(null)
  const [isBuilt, setIsBuilt] = useState(false)
  useEffect(() => {
    const section = column.current!.closest('[data-op-section]')!
    const observer = new IntersectionObserver(
      ([entry]) => {
        if (!entry?.isIntersecting) return
        observer.disconnect()
        startTransition(() => setIsBuilt(true))
      },
      { root: section.closest('.kre-oas-content'), rootMargin: `${near}px 0px` },
    )
    observer.observe(section)
    return () => observer.disconnect()
  }, [])
  return (
    <div ref={column} className="kre-oas-code-column">
      {isBuilt && (
        <div>
          <OperationExport {...props} />
          <CodeExamples {...props} />
        </div>
      )}
    </div>
  )
}
