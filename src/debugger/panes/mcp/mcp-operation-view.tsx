/*
 * Sets the MCP request and response panes side by side over one session; the policy goes to the
 * request side alone.
 */
import { RequestResponse } from '../../../request/request-response'
import { McpRequestPane, type McpRequestPaneProps } from './mcp-request-pane'
import { McpResponsePane } from './mcp-response-pane'

export const McpOperationView = (props: McpRequestPaneProps) => (
  <RequestResponse
    request={<McpRequestPane {...props} />}
    response={<McpResponsePane session={props.session} />}
  />
)
