/*
 * Leads through a scan step by step: picking a folder, scanning, reading the result, letting a
 * model review gaps, and importing. The scan itself lives in a shared store, so it can outlast the
 * dialog; this component picks the view and the footer for the current step and turns clicks into
 * calls on that store. Edits in the result step report back through two flags that lock the ways
 * out. An action that would throw away completed work is first held back until the user confirms
 * it.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { readBackend } from '../../ai/ai-backend'
import { useDocumentStore } from '../../documents/use-document-store'
import { Button } from '../../ui-kit/button'
import { Modal } from '../../ui-kit/modal'
import { Notice } from '../../ui-kit/notice'
import { GapReviewPanel } from '../gaps/gap-review-panel'
import { GiveUpDialog } from '../gaps/give-up-dialog'
import { createSpecification, updateSpecification } from './import-scan'
import { ImportingStep } from './importing-step'
import { IntroStep } from './intro-step'
import {
  backToFolder,
  chooseService,
  endScan,
  leaveReview,
  resumeScan,
  startScan,
  useLiveScan,
} from './live-scan'
import { ResultStep } from './result-step'
import { ScanningStep } from './scanning-step'
import { ServiceChoice } from './service-choice'
import '../result/details.css'
import './scan-dialog.css'

export interface ScanDialogProps {
  open: boolean
  onClose: () => void
}

/**
 * These steps get the larger window, and they are also the ones whose scan is kept when the dialog
 * is closed.
 */
const wideSteps = ['result', 'review']

/** From a folder with source code to a document, in steps. */
export default function ScanDialog({ open, onClose }: ScanDialogProps) {
  const { t } = useTranslation()
  const live = useLiveScan()
  // While the dialog goes, it shows what it was.
  const [scan, setScan] = useState(live)
  // Setting state during render makes React render again at once with the new value. When `open`
  // is false the copy stays as it was, so the reset done by endScan does not flash the first step
  // in a closing dialog.
  if (open && scan !== live) setScan(live)
  const { step, root, result, review } = scan
  // Undefined when the scan began without a document or when that document is no longer in the
  // store. A target thus implies that `scan.start` exists, which the update button relies on.
  const target = useDocumentStore(({ documents }) =>
    documents.find(({ id }) => id === scan.start?.documentId),
  )
  const [isEditing, setIsEditing] = useState(false)
  const [isDirty, setIsDirty] = useState(false)
  /** What waits until the user has given up what was completed. */
  const [givingUp, setGivingUp] = useState<() => void>()
  // Runs at each opening, to read the backend and to pick up a scan left waiting. Failures of
  // either are swallowed, and the dialog stays usable without them.
  useEffect(() => {
    if (!open) return
    void readBackend().catch(() => {})
    void resumeScan().catch(() => {})
  }, [open])

  // Ends the scan for good, unlike a plain onClose, which leaves it in the store.
  function finish() {
    onClose()
    endScan()
  }
  // Importing cannot be closed at all; the intro, a running scan and the final warning end the
  // scan.
  function close() {
    // What was found, and what a model still says of it, waits for whoever comes back.
    if (wideSteps.includes(step)) onClose()
    else if (step !== 'importing') finish()
  }
  // React calls a function given to a state setter as an updater, so `next` is wrapped in another
  // one. Passed directly, it would run at once instead of waiting for the answer.
  const unlessCompleted = (next: () => void) => (scan.before ? setGivingUp(() => next) : next())
  // The dialog closes only if the import reports true. On false it stays open with whatever step
  // the scan is in by then.
  const importBy = async (work: Promise<boolean>) => {
    if (await work) finish()
  }

  const cancel = (
    <Button disabled={isDirty} onClick={() => unlessCompleted(finish)}>
      {t('codeScan.cancel')}
    </Button>
  )
  // Unsaved edits, an invalid document or an empty list of operations each block both ways of
  // importing.
  const canImport = !isDirty && result?.documentValid && result.project.operations.length > 0
  const create = () => void importBy(createSpecification())
  // Keyed by step; a step without an entry, such as scanning, has no footer. With a target,
  // updating is the primary action and creating becomes the second choice; without one, creating
  // is primary.
  const footers = {
    intro: (
      <>
        {cancel}
        <Button variant="primary" disabled={!root || scan.isPicking} onClick={() => void startScan()}>
          {t('codeScan.startScan')}
        </Button>
      </>
    ),
    result: !isEditing && (
      <>
        {cancel}
        <Button disabled={isDirty} onClick={() => unlessCompleted(backToFolder)}>
          {t('codeScan.changeFolder')}
        </Button>
        {target && (
          <Button disabled={!canImport} onClick={create}>
            {t('codeScan.createNew')}
          </Button>
        )}
        <Button
          variant="primary"
          disabled={!canImport}
          onClick={target ? () => void importBy(updateSpecification(scan.start!)) : create}
        >
          {t(target ? 'codeScan.updateCurrent' : 'codeScan.createSpec')}
        </Button>
      </>
    ),
    finished: <Button onClick={finish}>{t('common.close')}</Button>,
  }

  return (
    <Modal
      open={open}
      onClose={close}
      title={t('codeScan.title')}
      size={wideSteps.includes(step) ? 'xl' : 'lg'}
      scroll={step !== 'review'}
      hideClose={isDirty || step === 'importing'}
      closeOnEscape={!isDirty && step !== 'scanning' && step !== 'importing'}
      closeOnInteractOutside={false}
      footer={step in footers && footers[step as keyof typeof footers]}
    >
      {step === 'intro' && <IntroStep scan={scan} />}
      {step === 'scanning' && <ScanningStep scan={scan} onCancel={finish} />}
      {step === 'result' && scan.services && (
        <ServiceChoice
          services={scan.services}
          root={root}
          disabled={isDirty}
          onChoose={(folder) => unlessCompleted(() => void chooseService(folder))}
        />
      )}
      {step === 'result' && result && (
        <ResultStep
          scan={scan}
          result={result}
          target={target}
          onEditingChange={setIsEditing}
          onDirtyChange={setIsDirty}
        />
      )}
      {step === 'review' && review && <GapReviewPanel review={review} onBack={leaveReview} />}
      {step === 'importing' && <ImportingStep scan={scan} />}
      {step === 'finished' && <Notice variant="warning">{scan.warning}</Notice>}
      <GiveUpDialog
        open={givingUp !== undefined}
        onClose={() => setGivingUp(undefined)}
        onConfirm={() => {
          // The question is closed before the held action runs. The action is still at hand
          // afterwards, because this render keeps its own `givingUp`.
          setGivingUp(undefined)
          givingUp?.()
        }}
      />
    </Modal>
  )
}
