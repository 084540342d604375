export { WorkspacePage } from './page/workspace-page'
