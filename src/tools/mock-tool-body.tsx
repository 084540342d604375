/*
 * Renders ToolStandIn under the name mock, with a server icon.
 */
import { Server } from 'lucide-react'
import { ToolStandIn } from './tool-stand-in'

export default function MockToolBody() {
  return <ToolStandIn name="mock" icon={<Server />} />
}
