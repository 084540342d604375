/*
 * Brings up three kinds of failure: a notification, a part of the screen that breaks, and a failed
 * start. The toaster is mounted next to the buttons that call for a toast, while the broken part
 * is caught by the boundary around it.
 */
import { useState } from 'react'
import { showErrorToast } from '../../app-toaster'
import { Button } from '../../button'
import { ChunkErrorBoundary } from '../../chunk-error-boundary'
import { ErrorToaster } from '../../error-toaster'
import { StartupFailureScreen } from '../../startup-failure-screen'
import { Specimen } from '../specimen'

/**
 * The return type `never` fits wherever an element is expected, so this passes as a component.
 */
function Broken(): never {
  throw new Error('The response view met a value that it does not know.')
}

export default function Failures() {
  // The click sets state instead of throwing, because React's error boundaries catch what is
  // thrown while rendering, not in event handlers.
  const [broken, setBroken] = useState(false)
  return (
    <>
      <ErrorToaster />
      <Specimen title="Notification">
        <Button
          onClick={() =>
            showErrorToast('The request could not be sent', 'connect ECONNREFUSED 127.0.0.1:8080')
          }
        >
          Show an error
        </Button>
        <Button
          onClick={() => showErrorToast('Discovery failed', new Date().toLocaleTimeString(), 'discovery')}
        >
          Show one of a kind
        </Button>
      </Specimen>
      <Specimen title="Part of the screen">
        <div className="gallery-frame" style={{ width: '100%' }}>
          <ChunkErrorBoundary scope="gallery">
            {broken ? <Broken /> : <Button onClick={() => setBroken(true)}>Break this part</Button>}
          </ChunkErrorBoundary>
        </div>
      </Specimen>
      <Specimen title="Start-up">
        <div className="gallery-frame" style={{ width: '100%', height: 180 }}>
          <StartupFailureScreen failure={new Error('The settings could not be read.')} />
        </div>
      </Specimen>
    </>
  )
}
