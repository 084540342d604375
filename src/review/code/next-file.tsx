import { ArrowRight } from 'lucide-react'
import { Button } from '../../ui-kit/button'
import type { ReviewWorkspace } from '../model/records'
import { isAllRead, useReadMarks } from '../progress/read-marks'
import { openFile } from '../workbench/review-view'

/** Leads on from the end of a file to the next one that was not read yet. */
export function NextFile({ workspace, path }: { workspace: ReviewWorkspace; path: string }) {
  const marks = useReadMarks((state) => state.marks)
  const { changes } = workspace
  const at = changes.findIndex((change) => change.path === path)
  const next = [...changes.slice(at + 1), ...changes.slice(0, Math.max(0, at))].find(
    (change) => !isAllRead(marks, workspace, change),
  )
  if (!next) return null
  return (
    <footer className="kr-next-file">
      <Button size="xs" leadingIcon={<ArrowRight />} onClick={() => openFile(next.path)}>
        {next.path}
      </Button>
    </footer>
  )
}
