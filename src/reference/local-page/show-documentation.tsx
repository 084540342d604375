/*
 * Starts the page that shows one document from a local program. The fragment of the address is the
 * key under which both the document and its publication are fetched. The document and the texts of
 * the interface are awaited together before anything is drawn; the publish control then talks to
 * the program through two functions made here.
 */
import { createRoot } from 'react-dom/client'
import { useTranslation } from 'react-i18next'
import { parseHostedDocumentLink } from '../../bridge/cloud/hosted-document-link'
import { i18nReady } from '../../platform/texts-ready'
import { EmptyState } from '../../ui-kit/empty-state'
import { KitProvider } from '../../ui-kit/kit-provider'
import { useThemeStore } from '../../ui-kit/theme/theme-store'
import TranslatedSpecleaf from '../translated/translated-specleaf'
import { type Publications, PublishControl } from './publish-control'

/**
 * Shows the documentation that a coding agent has had opened in the system's browser. The agent's program
 * (src/host/dev-mcp/documentation.ts) has the document, and hears how publishing goes.
 */
export async function showDocumentation() {
  // Read once: the page does not follow later changes of the store.
  const theme = useThemeStore.getState().currentTheme
  document.documentElement.dataset.theme = theme
  const key = location.hash.slice(1)
  // An unreachable program yields `undefined` instead of an error, so the page can still say that
  // the document is closed.
  const [answer] = await Promise.all([fetch(`/document/${key}`).catch(() => undefined), i18nReady])
  // A refusal leaves both fields undefined, which leads to the same notice.
  const { name, text }: { name?: string; text?: string } = answer?.ok ? await answer.json() : {}
  if (name) document.title = name

  const address = `/publication/${key}`
  // Reading and telling share one address: GET brings the link under `hosted`, POST sends the new
  // state as JSON.
  const publications: Publications = {
    readLink: async () => parseHostedDocumentLink((await (await fetch(address)).json()).hosted),
    tell: async (publication) => {
      await fetch(address, { method: 'POST', body: JSON.stringify(publication) })
    },
  }
  createRoot(document.getElementById('root')!).render(
    <KitProvider>
      {name && text ? (
        <TranslatedSpecleaf
          input={text}
          theme={theme}
          header={{
            title: name,
            actions: <PublishControl name={name} text={text} publications={publications} />,
          }}
        />
      ) : (
        <Closed />
      )}
    </KitProvider>,
  )
}

/**
 * Also stands in when the name or the text is empty.
 */
function Closed() {
  const { t } = useTranslation()
  return <EmptyState title={t('docs.local.closedTitle')} description={t('docs.local.closedText')} />
}
