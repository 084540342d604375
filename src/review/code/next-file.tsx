import { Button } from '../../ui-kit/button'
import { ArrowRight } from '../../ui-kit/icons'
import type { ReviewWorkspace } from '../model/records'
import { nextUnread, useReadMarks } from '../progress/read-marks'
import { openFile } from '../workbench/review-view'

/** Leads on from the end of a file to the next one that was not read yet. */
export function NextFile({ workspace, path }: { workspace: ReviewWorkspace; path: string }) {
  const next = useReadMarks(({ marks }) => nextUnread(marks, workspace, path))
  if (!next) return null
  return (
    <footer className="kr-next-file">
      <Button size="xs" leadingIcon={<ArrowRight />} onClick={() => openFile(next)}>
        {next}
      </Button>
    </footer>
  )
}
