/*
 * Shows an operation's groups by looking up each name among the document's tags: names without a
 * description become badges, the others unfold to show theirs. Badges come first, whatever the
 * order of the names.
 */
import { listOf, textOf } from '../../base/record'
import { ownMember } from '../../openapi/document'
import { Markdown } from '../../ui-kit/markdown/markdown'
import { useViewedDocument } from '../viewed-document'
import { Unfolding } from './unfolding'

/** Where the operation belongs; what its group is about is told to who asks. */
export function Groups({ names }: { names: string[] }) {
  // Read before the early return, since hooks must run on every render.
  const tags = listOf(useViewedDocument().tags)
  if (names.length === 0) return null
  const groups = names.map((name) => {
    const tag = tags.find((each) => ownMember(each, 'name') === name)
    // A description of nothing but blanks trims to "" and counts as none.
    return { name, description: textOf(ownMember(tag, 'description')).trim() }
  })
  const plain = groups.filter(({ description }) => !description)
  return (
    <>
      {plain.length > 0 && (
        <div className="kre-oas-tags">
          {plain.map(({ name }, position) => (
            <span key={position} className="kre-oas-badge">
              {name}
            </span>
          ))}
        </div>
      )}
      {groups
        .filter(({ description }) => description)
        .map(({ name, description }) => (
          <Unfolding key={name} title={name}>
            <Markdown className="kre-oas-markdown" text={description} />
          </Unfolding>
        ))}
    </>
  )
}
