/*
 * Splits a text at its references and renders the parts in order: plain strings, and spans
 * carrying the attributes by which the variable card finds them.
 */
import { Fragment } from 'react'
import type { EditorVariable } from '../model/editor-variables'
import { findReferences } from '../model/variable-references'
import { referenceAttributes } from './reference-attributes'

/** What an open field shows, without the field. */
export function TextWithReferences({
  text,
  variables,
}: {
  text: string
  variables: readonly EditorVariable[]
}) {
  // Where the last reference ended, so they must come in text order. One from 1 to 6 yields
  // characters 0, 1–5, then the rest.
  let end = 0
  const pieces = findReferences(text, variables).map((reference) => {
    const before = text.slice(end, reference.from)
    end = reference.to
    const { class: className, ...attributes } = referenceAttributes(reference)
    return (
      <Fragment key={reference.from}>
        {before}
        <span className={className} {...attributes}>
          {text.slice(reference.from, reference.to)}
        </span>
      </Fragment>
    )
  })
  return (
    <>
      {pieces}
      {text.slice(end)}
    </>
  )
}
