/*
 * Renders `ToolStandIn` under the name `mcp`, with a robot icon.
 */
import { Bot } from 'lucide-react'
import { ToolStandIn } from './tool-stand-in'

export default function McpToolBody() {
  return <ToolStandIn name="mcp" icon={<Bot />} />
}
