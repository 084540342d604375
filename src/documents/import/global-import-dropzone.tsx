import { useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { said } from '../../locales/said'
import type { EnvironmentProfile } from '../../request/model/variables'
import { Button } from '../../ui-kit/button'
import { IconButton } from '../../ui-kit/icon-button'
import { FileInput, X } from '../../ui-kit/icons'
import { Spinner } from '../../ui-kit/spinner'
import { chooseForAll, useEnvironmentInUse } from '../environment/choose-environment'
import { importAndTell } from './import-and-tell'
import { useImportNoticeStore } from './import-notice-store'
import { nameServer } from './name-server'
import './global-import-dropzone.css'

const noticeMs = 6000
/** How long anybody reads whose next act may take a notice away. */
const readMs = 15_000

/** Imports files that are dropped anywhere on the window, and says what came of it. */
export function GlobalImportDropzone() {
  const { t } = useTranslation()
  const isOver = useFileDrag(importAndTell)
  const { notice, busy, clear } = useImportNoticeStore()

  useEffect(() => {
    // Details take longer to read than anybody can tell.
    if (!notice || notice.problems || notice.warnings || notice.advice || notice.environments) return
    const timer = setTimeout(clear, noticeMs)
    return () => clearTimeout(timer)
  }, [notice, clear])

  const place = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (!notice || notice.problems || notice.environments) return
    const since = performance.now()
    // It lies over what its reader goes on with.
    function goOn({ target }: PointerEvent) {
      const isRead = performance.now() - since > readMs || place.current?.querySelector('details[open]')
      if (isRead && !place.current?.contains(target as Node)) clear()
    }
    document.addEventListener('pointerdown', goOn)
    return () => document.removeEventListener('pointerdown', goOn)
  }, [notice, clear])

  return createPortal(
    <>
      {isOver && (
        <div className="kr-drop-overlay" aria-hidden="true">
          <FileInput />
          <strong>{t('import.dropOverlayTitle')}</strong>
          <span>{t('import.dropOverlayFormats')}</span>
        </div>
      )}
      <div ref={place} role="status" className="kr-import-notice-place">
        {busy ? (
          <div className="kr-import-notice">
            <Spinner />
            {t('import.importing')}
          </div>
        ) : (
          notice && (
            <div className="kr-import-notice" data-kind={notice.kind}>
              <div className="kr-import-notice-text">
                <strong>{said(notice.text)}</strong>
                {notice.advice && <p>{notice.advice}</p>}
                {notice.problems && <Sentences of={notice.problems} />}
                {notice.warnings && (
                  <details>
                    <summary>{t('import.details', { count: notice.warnings.length })}</summary>
                    <Sentences of={notice.warnings} />
                  </details>
                )}
                {notice.environments && <UseEnvironment environments={notice.environments} />}
              </div>
              <IconButton icon={<X />} size="xs" label={t('common.close')} onClick={clear} />
            </div>
          )
        )}
      </div>
    </>,
    document.body,
  )
}

/** An environment applies once somebody has chosen it: its server may be one that nobody means to reach. */
function UseEnvironment({ environments }: { environments: EnvironmentProfile[] }) {
  const { t } = useTranslation()
  const activeId = useEnvironmentInUse()
  const choose = (id: string) => {
    chooseForAll(id)
    nameServer(id)
    useImportNoticeStore.getState().clear()
  }
  return environments
    .filter(({ id }) => id !== activeId)
    .map(({ id, name }) => (
      <Button key={id} size="xs" onClick={() => choose(id)}>
        {t('import.useEnvironment', { name })}
      </Button>
    ))
}

const Sentences = ({ of: sentences }: { of: string[] }) => (
  <ul>
    {sentences.map((sentence) => (
      <li key={sentence}>{said(sentence)}</li>
    ))}
  </ul>
)

/** True while files are dragged over the window. Other drags are none of its business. */
function useFileDrag(onDrop: (files: File[]) => void): boolean {
  const [isOver, setOver] = useState(false)
  useEffect(() => {
    // Each element under the pointer enters and leaves by itself.
    let depth = 0
    const moveTo = (next: number) => {
      depth = Math.max(0, next)
      setOver(depth > 0)
    }
    const leaveAll = () => moveTo(0)
    const withFiles = (handle: (event: DragEvent, isTaken: boolean) => void) => (event: DragEvent) => {
      if (!event.dataTransfer?.types.includes('Files')) return
      const isTaken = event.defaultPrevented
      event.preventDefault()
      handle(event, isTaken)
    }
    const handlers = {
      dragenter: withFiles(() => moveTo(depth + 1)),
      dragover: withFiles(({ dataTransfer }) => {
        dataTransfer!.dropEffect = 'copy'
      }),
      dragleave: withFiles(() => moveTo(depth - 1)),
      drop: withFiles(({ dataTransfer, target }, isTaken) => {
        leaveAll()
        // Where they fell somebody may want them, such as a picture in a conversation.
        if (!isTaken && !giveToField(target, dataTransfer!.files)) onDrop([...dataTransfer!.files])
      }),
      dragend: leaveAll,
      blur: leaveAll,
    }
    // At the window every drop has been taken already: a file would replace the application.
    const placeOf = (type: string) => (type === 'blur' ? window : document)
    const entries = Object.entries(handlers) as [string, EventListener][]
    for (const [type, handler] of entries) placeOf(type).addEventListener(type, handler)
    return () => {
      for (const [type, handler] of entries) placeOf(type).removeEventListener(type, handler)
    }
  }, [onDrop])
  return isOver
}

/** Gives files to the field that they fell on, as if they had been chosen there. False where there is none. */
function giveToField(place: EventTarget | null, files: FileList): boolean {
  const field = place instanceof Element ? place.closest('[data-takes-files]') : null
  const input = field?.querySelector<HTMLInputElement>('input[type="file"]:enabled')
  if (!input) return false
  input.files = files
  input.dispatchEvent(new Event('change', { bubbles: true }))
  return true
}
