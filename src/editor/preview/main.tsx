// The builders' page: every kind of editor at work. Run `npx vite` and open /editor-preview.html.
import { useCallback, useState } from 'react'
import { createRoot } from 'react-dom/client'
import '../../locales/i18n'
import { ScenePage } from '../../ui-kit/gallery/scene-page'
import { Modal } from '../../ui-kit/modal'
import { CodeEditor } from '../code-editor'
import { DiffCodeEditor } from '../diff/diff-code-editor'
import { PatchDiffPane } from '../diff/patch-diff-pane'
import { SpecDiffView } from '../diff/spec-diff-view'
import { OpenApiSchemaEditor } from '../openapi-source/openapi-schema-editor'
import './preview.css'
import * as samples from './samples'

declare global {
  /** Shows any text in the source editor: from the console, for a test, for a measurement. */
  var openSource: (text: string) => void
  /** The last changed text, as the editor's owner knows it. */
  var ownedText: string
}

/**
 * The names serve as the list of scenes and as the address hash. Each function is used as a
 * component, so it has to stay out here: created anew in each render, it would lose the editor and
 * its state every time.
 */
const scenes = {
  openapi: () => <Source text={samples.petStore} documentId="pets" />,
  json: () => <Body text={samples.order} mode="json" />,
  yaml: () => <Body text={samples.orderYaml} mode="yaml" />,
  script: () => <Script />,
  pair: () => (
    <div className="preview-pair">
      <Body text={samples.order} mode="json" />
      <Source text={samples.petStore} />
    </div>
  ),
  dialog: () => <InDialog />,
  response: () => <CodeEditor mode="json" schema={samples.orderSchema} value={samples.order} readOnly />,
  graphql: () => <CodeEditor language="graphql" value={samples.graphql} readOnly />,
  sql: () => <CodeEditor language="sql" value={samples.sql} label="Query" />,
  diff: () => (
    <DiffCodeEditor original={samples.petStore} modified={samples.changedPetStore} language="yaml" />
  ),
  compare: () => <SpecDiffView original={samples.petStore} modified={samples.changedPetStore} />,
  patch: () => (
    <PatchDiffPane
      summary="Add a limit to the list of pets"
      base={samples.petStore}
      result={samples.changedPetStore}
      revertHint="You edited the document since. Revert keeps your edits."
      onRevert={() => {}}
      onClose={() => {}}
    />
  ),
}

/** Documents keep their text while another scene is shown. */
const documents = new Map<string, string>()

/**
 * The text of one editor, as an owner would keep it. Only a text with an id goes into the
 * documents and survives a change of scene; the others start from their sample again.
 */
function useOwnText(text: string, documentId = '') {
  // Runs once per mount, so a later change of the text argument has no effect; whoever wants
  // another text needs a new key. It also sets ownedText before the first edit. Where two editors
  // are shown, as in the pair, the last one to mount or change owns that global.
  const [value, setValue] = useState(() => {
    globalThis.ownedText = documents.get(documentId) ?? text
    return globalThis.ownedText
  })
  // Stays the same function between edits, so the editor doesn't get a new onChange with each key.
  const change = useCallback(
    (edited: string) => {
      if (documentId) documents.set(documentId, edited)
      globalThis.ownedText = edited
      setValue(edited)
    },
    [documentId],
  )
  return [value, change] as const
}

function Source({ text, documentId }: { text: string; documentId?: string }) {
  const [value, setValue] = useOwnText(text, documentId)
  return (
    <OpenApiSchemaEditor
      documentId={documentId}
      value={value}
      onChange={setValue}
      style={{ height: '100%' }}
    />
  )
}

function Body({ text, mode }: { text: string; mode: 'json' | 'yaml' }) {
  const [value, setValue] = useOwnText(text)
  return <CodeEditor mode={mode} schema={samples.orderSchema} value={value} onChange={setValue} />
}

function InDialog() {
  const [open, setOpen] = useState(true)
  return (
    <Modal open={open} title="A request body" onClose={() => setOpen(false)}>
      <div style={{ height: 240 }}>
        <Body text={samples.order} mode="json" />
      </div>
    </Modal>
  )
}

function Script() {
  const [value, setValue] = useOwnText(samples.script)
  return (
    <CodeEditor mode="javascript" scriptApi snippets={samples.snippets} value={value} onChange={setValue} />
  )
}

function Preview() {
  // The hash "#json" opens the scene json; without a hash it is openapi.
  const [scene, setScene] = useState(() => location.hash.slice(1) || 'openapi')
  const [source, setSource] = useState<{ key: number; text: string }>()
  globalThis.openSource = (text) => {
    // The first call gives key 1, the next key 2. The new key mounts a fresh editor, even for the
    // same text, and useOwnText reads its argument only then.
    setSource((last) => ({ key: (last?.key ?? 0) + 1, text }))
    // No scene is marked as chosen now. The lookup below finds no component, which does no harm
    // while a source is set, because the source is drawn instead.
    setScene('')
  }
  const Scene = scenes[scene as keyof typeof scenes]
  return (
    <ScenePage
      scenes={Object.keys(scenes)}
      scene={scene}
      onSceneChange={(name) => {
        // Has to go first of all in meaning, if not in time: a source that stays set would cover
        // whichever scene is picked.
        setSource(undefined)
        setScene(name)
      }}
    >
      {source ? <Source key={source.key} text={source.text} /> : <Scene key={scene} />}
    </ScenePage>
  )
}

createRoot(document.getElementById('root')!).render(<Preview />)
