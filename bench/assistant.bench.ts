import { buildTargetContext } from '../src/assistant/context/target-context'
import { previewProposal } from '../src/chat/model/proposal/apply-proposal'
import { buildApiInventory } from '../src/openapi/inventory/build-inventory'
import { digestFor } from '../src/openapi/inventory/question-digest'
import { parseSpecCached } from '../src/openapi/parse-spec'
import { type Figure, median } from './frame'
import { largeDocument } from './large-document'

/** What a large document adds to each question to the assistant, and to each of its proposals. */
export async function run(): Promise<Figure[]> {
  const text = largeDocument()
  const document = parseSpecCached(text)
  const start = performance.now()
  digestFor(buildApiInventory(document)!, 'How do I create an issue?')
  const first = performance.now() - start
  const path = ['paths', '/repos/{owner}/{repo}', 'get', 'summary']
  return [
    { name: 'the digest for the first question, once the document is parsed', ms: first },
    {
      name: 'the digest for another question',
      ms: await median(() => digestFor(buildApiInventory(document)!, 'How do I merge a pull request?'), 9),
    },
    {
      name: 'an operation with all that it refers to',
      ms: await median(() => buildTargetContext(text, 'POST /repos/{owner}/{repo}/issues'), 9),
    },
    {
      name: 'try a proposal on the document',
      ms: await median(() => previewProposal(text, text, [{ op: 'replace', path, value: 'Mine' }]), 9),
    },
  ]
}
