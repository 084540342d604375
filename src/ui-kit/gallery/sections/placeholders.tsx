/*
 * Shows the logo in two sizes and then the placeholders, each in a frame of equal height that cuts
 * off what is longer.
 */
import type { ReactNode } from 'react'
import { AppLogo } from '../../app-logo'
import {
  DiffPlaceholder,
  DocumentPlaceholder,
  EditorPlaceholder,
  TerminalPlaceholder,
  ToolPlaceholder,
  WorkspacePlaceholder,
} from '../../placeholders'
import { Specimen } from '../specimen'

/**
 * The key is both the title and the React key, and the entries appear in the order written here. A
 * new placeholder needs just a new entry.
 */
const shapes: Record<string, ReactNode> = {
  Workspace: <WorkspacePlaceholder />,
  Editor: <EditorPlaceholder />,
  Diff: <DiffPlaceholder banner />,
  Document: <DocumentPlaceholder />,
  Tool: <ToolPlaceholder />,
  Terminal: <TerminalPlaceholder />,
}

export default function Placeholders() {
  return (
    <>
      <Specimen title="Logo">
        <AppLogo />
        <AppLogo width={48} height={48} />
      </Specimen>
      {Object.entries(shapes).map(([title, shape]) => (
        <Specimen key={title} title={title}>
          <div
            className="gallery-frame"
            style={{ width: '100%', height: 320, padding: 0, overflow: 'hidden' }}
          >
            {shape}
          </div>
        </Specimen>
      ))}
    </>
  )
}
