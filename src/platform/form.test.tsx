// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { useState } from 'react'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { Form, type TypedForm } from './form'
import { keepFormsWith } from './form-keeper'

/**
 * Stands for the storage that outlives the application; the tests look into it and carry it over a
 * crash.
 */
let kept: Map<string, TypedForm>
beforeEach(() => {
  kept = new Map()
  keepFormsWith({
    read: async (name) => kept.get(name),
    // Keeping nothing under a name must delete the entry, since that is how a form gives up what
    // was typed.
    keep: (name, typed) => void (typed ? kept.set(name, typed as TypedForm) : kept.delete(name)),
  })
})

afterEach(cleanup)

/** As a page that has ended: nothing is taken off its screen. */
function crash() {
  // Unmounting makes the form delete its entry, so the copy is taken first and put back
  // afterwards.
  const left = new Map(kept)
  cleanup()
  kept = left
}

const ports: Record<string, string> = { mysql: '3306', oracle: '1521' }

/**
 * The kind decides both the port and whether there is a wallet field, so restoring it must come
 * before the fields that hang on it.
 */
function Connection({ host: first = 'localhost' }) {
  const [kind, setKind] = useState('mysql')
  const [port, setPort] = useState(ports.mysql)
  const [host, setHost] = useState(first)
  return (
    <Form name="connection" onSubmit={(event) => event.preventDefault()}>
      <select
        aria-label="Kind"
        value={kind}
        onChange={({ target }) => {
          setKind(target.value)
          setPort(ports[target.value])
        }}
      >
        <option>mysql</option>
        <option>oracle</option>
      </select>
      {kind === 'oracle' && <input aria-label="Wallet" />}
      <input aria-label="Port" value={port} onChange={({ target }) => setPort(target.value)} />
      <input aria-label="Host" value={host} onChange={({ target }) => setHost(target.value)} />
      <input aria-label="Password" type="password" />
      <output>{`${kind} ${host}:${port}`}</output>
    </Form>
  )
}

const field = (name: string) => screen.getByLabelText<HTMLInputElement>(name)
const owned = () => screen.getByRole('status').textContent

async function fill() {
  const user = userEvent.setup()
  // This also sets the port to 1521, and the '0' typed later makes it 15210.
  await user.selectOptions(field('Kind'), 'oracle')
  await user.type(field('Wallet'), '/w')
  await user.type(field('Port'), '0')
  await user.type(field('Password'), 'hunter2')
  await user.type(field('Host'), '.example')
  // The form notes its values in a timer after the event, so they are not there at once.
  await waitFor(() => expect(kept.get('connection')?.values).toContain('localhost.example'))
}

test('a form begins with what was typed before a crash, in all that hangs on it; passwords are not kept', async () => {
  render(<Connection />)
  await fill()
  expect(JSON.stringify([...kept])).not.toContain('hunter2')
  crash()
  render(<Connection />)
  // The kept values are oracle, /w, 15210 and localhost.example. Writing the first renders the
  // wallet field and resets the port to 1521, and as the fields are looked up anew for each value,
  // /w finds the wallet and 15210 then replaces the port.
  await waitFor(() => expect(owned()).toBe('oracle localhost.example:15210'))
  expect(field('Wallet').value).toBe('/w')
  expect(field('Password').value).toBe('')
})

test('what was given up does not come back, nor into a form about something else', async () => {
  render(<Connection />)
  await fill()
  // An ordinary unmount, unlike `crash`, lets the deletion stand.
  cleanup()
  expect(kept.size).toBe(0)

  render(<Connection />)
  await fill()
  crash()
  // This form begins with another host than the kept basis has, so none of the kept values are
  // written.
  render(<Connection host="other.example" />)
  // Reading is asynchronous: without this pause the check would pass before the form had a chance
  // to restore anything.
  await new Promise((done) => setTimeout(done))
  expect(owned()).toBe('mysql other.example:3306')
})

test('a form that its owner empties when it is sent leaves nothing', async () => {
  function Add() {
    const [name, setName] = useState('')
    return (
      <Form
        name="add"
        onSubmit={(event) => {
          event.preventDefault()
          setName('')
        }}
      >
        <input aria-label="Name" value={name} onChange={({ target }) => setName(target.value)} />
      </Form>
    )
  }
  render(<Add />)
  await userEvent.type(field('Name'), 'Pet')
  await waitFor(() => expect(kept.get('add')?.values).toEqual(['Pet']))
  // Emptying by `setName` fires no input event; it is the submit event that makes the form look
  // again. It then finds the values it began with and deletes the entry.
  fireEvent.submit(field('Name').form!)
  await waitFor(() => expect(kept.size).toBe(0))
})
