/*
 * Lists the contacts and terms found in `info`, one line per label with its places side by side.
 * Only `http`, `https` and `mailto` addresses become links; a place with another address shows
 * just its name.
 */
import { Fragment } from 'react'
import { useText } from './localization'
import { documentTerms } from './model/document-terms'

/** Whom to ask about the API, and on what terms it may be used. */
export function Terms({ info }: { info: unknown }) {
  const text = useText()
  const terms = documentTerms(info)
  // Without terms not even an empty list is drawn.
  if (terms.length === 0) return null
  return (
    <ul className="kre-oas-terms">
      {terms.map(({ label, places }) => (
        <li key={label}>
          {text(label)}:{' '}
          {places.map(({ text: name, url }, at) => (
            <Fragment key={name}>
              {at > 0 && ' · '}
              {/^(?:https?:\/\/|mailto:)/i.test(url) ? (
                <a href={url} target="_blank" rel="noopener noreferrer">
                  {name}
                </a>
              ) : (
                name
              )}
            </Fragment>
          ))}
        </li>
      ))}
    </ul>
  )
}
