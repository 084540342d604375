/*
 * Shows the chosen document's name on a button that opens a list of all given documents; picking
 * one only reports its id through onSelect, and the caller passes the new choice back as chosenId.
 */
import { Button } from '../ui-kit/button'
import { DropdownMenu } from '../ui-kit/dropdown-menu'
import { ChevronDown } from '../ui-kit/icons'
import './document-menu.css'

interface DocumentMenuProps {
  label: string
  documents: readonly { id: string; name: string }[]
  chosenId: string | undefined
  onSelect: (id: string) => void
}

/** Says at the head of every tool which document it is about, and changes that. */
export function DocumentMenu({ label, documents, chosenId, onSelect }: DocumentMenuProps) {
  // Without a chosen id, or with one that is not in the list, the button shows the label.
  const name = documents.find(({ id }) => id === chosenId)?.name ?? label
  return (
    <DropdownMenu
      ariaLabel={label}
      value={chosenId}
      items={documents.map(({ id, name }) => ({ value: id, label: name }))}
      onSelect={onSelect}
      trigger={
        <Button className="kr-document-menu" variant="ghost" size="xs" title={name}>
          <span>{name}</span>
          <ChevronDown aria-hidden />
        </Button>
      }
    />
  )
}
