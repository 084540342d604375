// @vitest-environment jsdom
import { cleanup, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { type FormEvent, useState } from 'react'
import { afterEach, expect, test } from 'vitest'
import '../locales/i18n'
import { Modal } from '../ui-kit/modal'
import { HandInButton } from './hand-in-button'
import { ShortcutProvider } from './shortcuts/shortcut-provider'
import { useShortcut } from './shortcuts/use-shortcut'

// Unmounts the page after each test, so that no shortcut handler or open dialog reaches into the
// next one.
afterEach(cleanup)

/** @param takes how long it takes until what was typed counts; nothing takes a name of digits */
function Page({ saved, takes }: { saved: string[]; takes: number }) {
  const [name, setName] = useState('old')
  const [typed, setTyped] = useState('old')
  const [isOpen, setIsOpen] = useState(true)
  useShortcut('file.save', () => {
    // Records the name that counts and not the text in the field, so a save that ran before the
    // submit would push 'old'.
    saved.push(name)
    return true
  })
  async function submit(event: FormEvent) {
    event.preventDefault()
    // A refused name leaves the dialog open and `name` as it was; the '1' of the first round ends
    // here.
    if (/\d/.test(typed)) return
    // With 0 there is no await, and both states are set while the submit event is handled; with 50
    // the handler returns first and the dialog stays open for that time.
    if (takes > 0) await new Promise((done) => setTimeout(done, takes))
    setName(typed)
    setIsOpen(false)
  }
  // The button stands in the footer and not inside the form, so the hook's search upward has to
  // find the dialog. The shared id is what lets it submit the form all the same.
  return (
    <Modal
      open={isOpen}
      onClose={() => setIsOpen(false)}
      title="Name"
      footer={
        <HandInButton type="submit" form="name">
          Rename
        </HandInButton>
      }
    >
      <form id="name" onSubmit={(event) => void submit(event)}>
        <input aria-label="Name" value={typed} onChange={({ target }) => setTyped(target.value)} />
      </form>
    </Modal>
  )
}

test.each([
  ['at once', 0],
  ['after a while', 50],
])(
  'what is typed in a dialog counts %s, before the keys that save are for the document',
  async (_, takes) => {
    const saved: string[] = []
    render(
      <ShortcutProvider>
        <Page saved={saved} takes={takes} />
      </ShortcutProvider>,
    )
    const user = userEvent.setup()
    const field = screen.getByRole('textbox', { name: 'Name' })
    await user.clear(field)
    await user.type(field, '1{Control>}s{/Control}')
    expect(saved).toEqual([])
    await user.clear(field)
    // Typing clicks the field first, which drops the keys remembered from the refused press; only
    // the second Ctrl+S may lead to a save.
    await user.type(field, 'new{Control>}s{/Control}')
    await waitFor(() => expect(saved).toEqual(['new']))
  },
)

test('a small form counts before what stands around it, and only for who is in it', async () => {
  const saved: string[] = []
  function Names() {
    const [names, setNames] = useState('')
    useShortcut('file.save', () => {
      saved.push(names)
      return true
    })
    return (
      <form
        onSubmit={(event) => {
          event.preventDefault()
          setNames(`${names}x`)
        }}
      >
        <input aria-label="New" />
        <HandInButton type="submit">Add</HandInButton>
      </form>
    )
  }
  render(
    <ShortcutProvider>
      <Names />
      <input aria-label="Other" />
    </ShortcutProvider>,
  )
  const user = userEvent.setup()
  // The focus is outside the form, so its button is not pressed and the empty text is saved.
  await user.type(screen.getByRole('textbox', { name: 'Other' }), '{Control>}s{/Control}')
  // Here the button is pressed first and its change is rendered at once; the hook then answers
  // false, and the same keys go on to save 'x'.
  await user.type(screen.getByRole('textbox', { name: 'New' }), '{Control>}s{/Control}')
  expect(saved).toEqual(['', 'x'])
})

test('the document is not saved while the dialog goes on in which a part was handed in', async () => {
  const saved: string[] = []
  function Parts() {
    const [isEditing, setIsEditing] = useState(true)
    // `push` returns the new length, so the handler answers true, as one that has saved.
    useShortcut('file.save', () => saved.push('document') > 0)
    return (
      <Modal open onClose={() => {}} title="All">
        {isEditing ? (
          <>
            <input aria-label="Part" />
            <HandInButton onClick={() => void setTimeout(setIsEditing, 0, false)}>Done</HandInButton>
          </>
        ) : (
          'Parts'
        )}
      </Modal>
    )
  }
  render(
    <ShortcutProvider>
      <Parts />
    </ShortcutProvider>,
  )
  await userEvent.type(screen.getByRole('textbox', { name: 'Part' }), '{Control>}s{/Control}')
  await screen.findByText('Parts')
  // The hook would save from a timer after the button is gone, so an immediate check could pass
  // too early.
  await new Promise((done) => setTimeout(done, 20))
  expect(saved).toEqual([])
})
