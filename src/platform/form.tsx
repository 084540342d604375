import { type ComponentProps, useEffect, useRef } from 'react'
import { flushSync } from 'react-dom'
import { formKeeper } from './form-keeper'

/** What a form began with, and what stands there now. */
export interface TypedForm {
  basis: string[]
  values: string[]
}

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

// A secret is typed again, and so is a consent given.
const unkept = ['password', 'checkbox', 'radio', 'file', 'search'].map((type) => `[type="${type}"]`)
const kept = `:is(input, textarea, select):not([data-secret], ${unkept})`

const fieldsOf = (form: HTMLFormElement) => [...form.querySelectorAll<Field>(kept)]
const valuesOf = (form: HTMLFormElement) => fieldsOf(form).map(({ value }) => value)
const isSame = (some: string[], others: string[]) => JSON.stringify(some) === JSON.stringify(others)

/** As if somebody had typed it: whoever owns the field hears of it. */
function write(field: Field | undefined, value: string) {
  if (!field || field.value === value || field.matches(':read-only:not(select)')) return
  Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')!.set!.call(field, value)
  flushSync(() =>
    field.dispatchEvent(new Event(field.matches('select') ? 'change' : 'input', { bubbles: true })),
  )
}

/**
 * A form that counts only once it is submitted, as those of dialogs do. What is typed into it is given up with it. But
 * when the application ends before that, the form begins with it the next time.
 */
export function Form({ name, onSubmit, ...props }: ComponentProps<'form'> & { name: string }) {
  const element = useRef<HTMLFormElement>(null)
  useEffect(() => {
    const form = element.current!
    const basis = valuesOf(form)
    let isGone = false
    let last = basis
    function note() {
      if (isGone) return
      const values = valuesOf(form)
      if (isSame(values, last)) return
      last = values
      formKeeper.keep(name, isSame(values, basis) ? undefined : { basis, values })
    }
    // What hangs on a field follows it a moment later; Escape and submitting may empty one.
    const noteSoon = () => void setTimeout(note)
    const events = ['input', 'keyup', 'submit']
    for (const event of events) form.addEventListener(event, noteSoon)
    formKeeper.read(name).then(
      (kept) => {
        const typed = kept as TypedForm | undefined
        if (isGone || !typed || !isSame(typed.basis, basis) || !isSame(valuesOf(form), basis)) return
        // One may decide which others there are.
        for (const [index, value] of typed.values.entries()) write(fieldsOf(form)[index], value)
      },
      () => {},
    )
    return () => {
      isGone = true
      for (const event of events) form.removeEventListener(event, noteSoon)
      formKeeper.keep(name, undefined)
    }
  }, [name])
  return (
    <form
      {...props}
      ref={element}
      // React also tells of the forms in dialogs that were opened from this one.
      onSubmit={(event) => event.target === event.currentTarget && onSubmit?.(event)}
    />
  )
}
