/*
 * Shows what divides or fills a page: notices, a list of what goes, tabs, splitters and empty
 * states. This code keeps no state: the actions of the notices do nothing, and tabs and splitters
 * get just their starting values.
 */
import { Button } from '../../button'
import { EmptyState } from '../../empty-state'
import { GoneList } from '../../gone-list'
import { FileSearch, Inbox } from '../../icons'
import { Notice } from '../../notice'
import { Splitter, SplitterHandle, SplitterPanel } from '../../splitter'
import { Tabs } from '../../tabs'
import { Specimen } from '../specimen'

/**
 * The panels have no height of their own to give the frame, so it is set here; without padding
 * they reach its edges. The first empty state spreads this object and then sets its own height, so
 * it gets 240 instead of 140 but keeps width and padding.
 */
const frame = { width: '100%', height: 140, padding: 0 }

/**
 * The ids tie a splitter together: each entry of `panels` has a SplitterPanel with the same id,
 * and the handle between two of them joins both ids with a colon, as in 'list:text'. Rename one
 * and the others must follow. The default sizes stand in the order of `panels`: 30 for the list
 * and 70 for the text. The second splitter lies inside the panel 'text', so its two panels share
 * that part alone.
 */
export default function Layout() {
  return (
    <>
      <Specimen title="Notices">
        <div style={{ display: 'grid', gap: 8, width: '100%' }}>
          <Notice>The document has 3 unused schemas.</Notice>
          <Notice variant="success" title="Published">
            The reference is online.
          </Notice>
          <Notice variant="warning" dismissible action={{ label: 'Reload', onClick() {}, primary: true }}>
            The file changed on disk.
          </Notice>
          <Notice variant="danger" title="The request failed" action={{ label: 'Details', onClick() {} }}>
            The server closed the connection before it answered.
          </Notice>
        </div>
      </Specimen>
      <Specimen title="What goes">
        <GoneList parts={['POST /customers', 'Customer', 'GET /orders 404']} />
      </Specimen>
      <Specimen title="Tabs">
        <Tabs
          ariaLabel="Pages"
          pages={['Core', 'Validation', 'Advanced'].map((label) => ({
            value: label,
            label,
            content: `The page "${label}" exists while it is shown.`,
          }))}
        />
      </Specimen>
      <Specimen title="Splitter">
        <div className="gallery-frame" style={frame}>
          <Splitter
            panels={[
              { id: 'list', minSize: '120px' },
              { id: 'text', minSize: 30 },
            ]}
            defaultSizes={[30, 70]}
          >
            <SplitterPanel id="list" className="gallery-panel">
              List
            </SplitterPanel>
            <SplitterHandle id="list:text" label="Resize list and text" />
            <SplitterPanel id="text">
              <Splitter orientation="vertical" panels={[{ id: 'request' }, { id: 'response' }]}>
                <SplitterPanel id="request" className="gallery-panel">
                  Request
                </SplitterPanel>
                <SplitterHandle id="request:response" label="Resize request and response" />
                <SplitterPanel id="response" className="gallery-panel">
                  Response
                </SplitterPanel>
              </Splitter>
            </SplitterPanel>
          </Splitter>
        </div>
      </Specimen>
      <Specimen title="Nothing to show">
        <div className="gallery-frame" style={{ ...frame, height: 240 }}>
          <EmptyState
            icon={<Inbox />}
            title="No requests yet"
            description="Requests that reach the mock server appear here."
            action={<Button size="xs">Start the server</Button>}
          />
        </div>
        <div className="gallery-frame" style={{ width: 320 }}>
          <EmptyState tone="danger" icon={<FileSearch />} title="The document can’t be read" size="compact" />
        </div>
      </Specimen>
    </>
  )
}
