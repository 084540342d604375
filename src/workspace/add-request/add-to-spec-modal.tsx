import type { OpenApiDocument, Server, Tag } from '../../openapi/document'
import type { Protocol } from '../../openapi/operation-protocol'

/** Where a quick request is to stand in the document. */
export interface OperationChoice {
  path: string
  /** Lower case. */
  method: string
  title: string
  /** Null for the root. */
  folder: string | null
  newFolders?: { name: string; parent?: string }[]
  /** Replaces what stands at the path and method. */
  overwrite: boolean
  serverUrl?: string
}

export interface AddToSpecModalProps {
  open: boolean
  onClose: () => void
  /** The dialog shows the message of a failure and stays open. */
  onConfirm: (choice: OperationChoice) => void | Promise<void>
  tags: Tag[]
  servers: Server[]
  initialPath: string
  initialMethod: string
  initialTitle?: string
  /** Offered first; without it the dialog asks for no server. */
  serverUrl?: string
  protocol?: Protocol
  exists?: boolean
  checkExists?: (path: string, method: string) => boolean
  /** The part of the document that the choice would make. Fails with a message for the user. */
  buildPreview?: (choice: OperationChoice) => OpenApiDocument | undefined
}

/** Holds the place of the dialog that adds a quick request to the document. */
export function AddToSpecModal(_props: AddToSpecModalProps) {
  return null
}
