import { FileKindIcon } from './file-kind-icon'

/** A file's name, and the folder that it lies in. */
export function FileName({ path }: { path: string }) {
  const nameAt = path.lastIndexOf('/') + 1
  return (
    <>
      <FileKindIcon path={path} />
      <span>
        <bdi>{path.slice(nameAt)}</bdi>
        <small>
          <bdi>{nameAt > 0 ? path.slice(0, nameAt - 1) : '/'}</bdi>
        </small>
      </span>
    </>
  )
}
