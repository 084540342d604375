import { SquareTerminal } from 'lucide-react'
import { ToolStandIn } from './tool-stand-in'

/** The bottom panel: console, storage and terminal. */
export default function MainTerminal() {
  return <ToolStandIn name="terminal" icon={<SquareTerminal />} />
}
