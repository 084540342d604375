/*
 * Renders one text that holds many kinds of Markdown, from tables and tasks to code and formulas,
 * with `math` switched on.
 */
import { Markdown } from '../../markdown/markdown'
import { Specimen } from '../specimen'

/**
 * In a template literal a backtick needs a backslash and a backslash needs another: `\\frac`
 * reaches the renderer as `\frac`. A dollar sign is plain text unless a brace follows it.
 */
const text = `# Pets
Everything about **pets**: their _owners_, ~~cages~~ and \`petId\`. See [the guide](https://example.com) or [Errors](#errors).

> [!WARNING]
> A deleted pet can't be brought back.

| Field | Type | Meaning |
|:--|:--|--:|
| \`id\` | integer | Never changes |
| \`name\` | string | What it is called |

1. Ask for a token
2. Send it with each call
   - as a header
   - never in the address

- [x] Read
- [ ] Write

\`\`\`json
{ "id": 7, "name": "Rex", "tags": ["dog", null], "weight": 12.5 } // 1
\`\`\`
\`\`\`bash
curl -X DELETE "$URL/pets/7" -H 'authorization: Bearer …' # gone
\`\`\`

## Errors
> Nothing is as quoted as a quotation.

Weights follow $w = \\frac{m}{1 + e^{-t}}$, and over a year:

$$\\bar w = \\frac{1}{365}\\sum_{d=1}^{365} w_d$$

Press <kbd>Enter</kbd>. <script>alert('never')</script>`

export default function Texts() {
  return (
    <Specimen title="Markdown">
      <div id="markdown" style={{ maxWidth: 680 }}>
        <Markdown text={text} math />
      </div>
    </Specimen>
  )
}
