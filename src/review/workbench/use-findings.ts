import { useMemo } from 'react'
import { useReviewProgressStore } from '../progress/progress-store'
import { useTriage } from '../progress/triage'

/** What was found in all files, what of it the user takes seriously, and what goes to the agent. */
export function useFindings() {
  const files = useReviewProgressStore((state) => state.files)
  const dispositions = useTriage((state) => state.dispositions)
  const chosenIds = useTriage((state) => state.chosen)
  return useMemo(() => {
    const findings = Object.values(files).flatMap((file) => file.findings)
    const visible = findings.filter(({ id }) => dispositions[id] !== 'dismissed')
    return { findings, visible, chosen: visible.filter(({ id }) => chosenIds.includes(id)) }
  }, [files, dispositions, chosenIds])
}
