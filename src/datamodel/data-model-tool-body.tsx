import { Database } from 'lucide-react'
import { ToolStandIn } from '../tools/tool-stand-in'

export default function DataModelToolBody() {
  return <ToolStandIn name="dataModel" icon={<Database />} />
}
