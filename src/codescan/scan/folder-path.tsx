/*
 * Shows a folder path left to right, and whole as a tooltip.
 */
import { FolderCode } from '../../ui-kit/icons'

export const FolderPath = ({ path }: { path: string }) => (
  <span className="kr-scan-path" title={path}>
    <FolderCode aria-hidden="true" />
    <span dir="ltr">{path}</span>
  </span>
)
