/*
 * Shows what opens above the page: dialogs, a popover, menus and a drawer. Each dialog, context
 * menu and drawer is controlled: a boolean here opens it, and its callback for closing must set
 * that boolean back, or it would stay open. The popover and the dropdown menus get a trigger
 * instead and no open state from here. The two helpers keep their state to themselves, so they can
 * be used several times and inside one another.
 */
import { type MouseEvent, type ReactNode, useState } from 'react'
import { Button } from '../../button'
import { ContextMenu, type ContextMenuItem } from '../../context-menu'
import { DropdownMenu } from '../../dropdown-menu'
import { IconButton } from '../../icon-button'
import { Copy, Ellipsis, FolderInput, Pencil, Plus, Settings2, Trash2, Users } from '../../icons'
import { Modal, type ModalProps } from '../../modal'
import { Popover } from '../../popover'
import { Select } from '../../select'
import { TextInput } from '../../text-input'
import { ToolDrawer } from '../../tool-drawer'
import { Specimen } from '../specimen'

/** The area that a right click opens a menu in. */
function MenuArea({ children }: { children: ReactNode }) {
  // In viewport coordinates, as the mouse event gives them, and spread into the menu as `x` and
  // `y`.
  const [point, setPoint] = useState({ x: 0, y: 0 })
  const [open, setOpen] = useState(false)
  // The dialog for renaming stands beside the menu, not in it, so it does not depend on the menu
  // staying open.
  const [renaming, setRenaming] = useState(false)
  const [last, setLast] = useState('nothing yet')
  // Makes an item that reports its own label. The callers spread the result and add to it, as in
  // `{ ...choose('Delete'), danger: true }`. It serves the submenu too, so choosing 'Pets' there
  // shows 'Pets' as the last choice.
  const choose = (label: string): ContextMenuItem => ({ label, onSelect: () => setLast(label) })

  function openHere(event: MouseEvent) {
    // Without this the browser's own menu would open as well.
    event.preventDefault()
    // React applies this and the next update in one render, so the menu does not open at the
    // former point first.
    setPoint({ x: event.clientX, y: event.clientY })
    setOpen(true)
  }

  return (
    <>
      <Button onContextMenu={openHere}>{children}</Button>
      <output>Last choice: {last}</output>
      <ContextMenu
        open={open}
        onOpenChange={setOpen}
        {...point}
        ariaLabel="Operation"
        items={[
          { label: 'Rename', icon: <Pencil />, onSelect: () => setRenaming(true) },
          { ...choose('Duplicate'), icon: <Copy /> },
          {
            label: 'Move to',
            icon: <FolderInput />,
            items: [choose('Pets'), choose('Stores'), { ...choose('Orders'), separator: true }],
          },
          { ...choose('Share'), icon: <Users />, disabled: true },
          { ...choose('Delete'), icon: <Trash2 />, danger: true, separator: true, confirm: true },
        ]}
      />
      <Modal open={renaming} onClose={() => setRenaming(false)} size="sm" title="Rename">
        <TextInput aria-label="Name" defaultValue="List pets" />
      </Modal>
    </>
  )
}

/**
 * A button with the dialog that it opens. `open` and `onClose` are left out of the props because
 * the state in here owns them; they and the footer come after the spread and so win over it. The
 * role picks the last button: with 'alertdialog' it is a red-flagged 'Delete', without a role it
 * is 'Save'. Either way both buttons just close the dialog.
 */
function ModalButton({ label, ...props }: { label: string } & Omit<ModalProps, 'open' | 'onClose'>) {
  // One state for each use, so 'Certificates' opens and closes over 'Edit server' without touching
  // it.
  const [open, setOpen] = useState(false)
  return (
    <>
      <Button onClick={() => setOpen(true)}>{label}</Button>
      <Modal
        {...props}
        open={open}
        onClose={() => setOpen(false)}
        footer={
          <>
            <Button onClick={() => setOpen(false)}>Cancel</Button>
            <Button variant={props.role ? 'danger' : 'primary'} onClick={() => setOpen(false)}>
              {props.role ? 'Delete' : 'Save'}
            </Button>
          </>
        }
      />
    </>
  )
}

/**
 * The dialog 'Edit server' holds a select, a context menu and a second dialog, which shows that
 * layers opened from within a dialog lie above it. The 40 paragraphs of 'Licence' are there to
 * make its body scroll. The frame of the drawer is positioned and hides its overflow, so that a
 * drawer placed against it is cut off at its edges.
 */
export default function Overlays() {
  const [sort, setSort] = useState('name')
  const [drawer, setDrawer] = useState(false)
  // Kept here and not in the dialog's content, so the choice outlives the closing of the dialog.
  const [environment, setEnvironment] = useState('local')
  return (
    <>
      <Specimen title="Dialogs">
        <ModalButton
          label="Edit server"
          title="Edit server"
          description="Requests of this document go to the chosen server."
        >
          <div style={{ display: 'grid', gap: 12, justifyItems: 'start' }}>
            <TextInput aria-label="Address" defaultValue="https://api.example.com" />
            <Select
              ariaLabel="Server environment"
              value={environment}
              onValueChange={setEnvironment}
              options={[
                { value: 'local', label: 'Local' },
                { value: 'production', label: 'Production' },
              ]}
            />
            <MenuArea>Right-click in the dialog</MenuArea>
            <ModalButton label="Certificates" title="Certificates" size="sm">
              A dialog over a dialog.
            </ModalButton>
          </div>
        </ModalButton>
        <ModalButton
          label="Delete document"
          role="alertdialog"
          size="sm"
          title="Delete “Pet store”?"
          description="The file stays on your disk."
        />
        <ModalButton label="Long text" size="lg" title="Licence">
          {Array.from({ length: 40 }, (_, line) => (
            <p key={line}>{line + 1}. Whoever reads this far has seen the body scroll.</p>
          ))}
        </ModalButton>
      </Specimen>
      <Specimen title="Popover">
        <Popover trigger={<Button leadingIcon={<Settings2 />}>Display</Button>} title="Display" showClose>
          {(close) => (
            <div style={{ display: 'grid', gap: 8, justifyItems: 'start' }}>
              What the list shows.
              <Button size="xs" onClick={close}>
                Apply
              </Button>
            </div>
          )}
        </Popover>
      </Specimen>
      <Specimen title="Menus">
        <DropdownMenu
          trigger={<Button>Sort by</Button>}
          ariaLabel="Sort by"
          value={sort}
          onSelect={setSort}
          items={[
            { value: 'name', label: 'Name' },
            { value: 'path', label: 'Path' },
            { value: 'method', label: 'Method', disabled: true },
          ]}
        />
        <DropdownMenu
          trigger={<IconButton icon={<Ellipsis />} label="More actions" />}
          ariaLabel="More actions"
          items={[
            { value: 'add', label: 'Add operation', icon: <Plus /> },
            { value: 'copy', label: 'Copy path', icon: <Copy /> },
          ]}
        />
        <MenuArea>Right-click here</MenuArea>
      </Specimen>
      <Specimen title="Tool drawer">
        <div
          style={{ position: 'relative', width: '100%', height: 220, overflow: 'hidden' }}
          className="gallery-frame"
        >
          <Button onClick={() => setDrawer(true)}>Open the drawer</Button>
          <ToolDrawer open={drawer} onClose={() => setDrawer(false)} title="Mock server">
            The body arrives when the panel has come to rest.
          </ToolDrawer>
        </div>
      </Specimen>
    </>
  )
}
