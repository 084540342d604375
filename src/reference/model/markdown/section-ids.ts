import { uniqueName } from '../../../base/unique-name'

/** Makes ids for the sections of a page: whoever sends a link finds it still right when others have joined the document. */
export function sectionIds(): (kind: string, name: string) => string {
  const taken = new Set<string>()
  return (kind, name) => {
    const plain = name.replace(/[^\w.~-]+/g, '-').replace(/^-|-$/g, '')
    const id = uniqueName(`${kind}-${plain}`, (other) => taken.has(other), '-')
    taken.add(id)
    return id
  }
}
