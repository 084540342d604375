/*
 * Shows the tools that a check returned, folded away at first, with a search over them and details
 * for one tool at a time. Each tool is first paired with a title and summary, translated if the
 * locale has them and the server's own words otherwise. The search then narrows that list by what
 * the user actually reads, and the virtual list draws the result. Search text and opened tool are
 * held here, so they survive folding the catalogue.
 */
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isRecord } from '../../base/record'
import type { DevMcpTool } from '../../bridge/services/dev-mcp'
import { IconButton } from '../../ui-kit/icon-button'
import { X } from '../../ui-kit/icons'
import { TextInput } from '../../ui-kit/text-input'
import { VirtualList } from '../../ui-kit/virtual-list'
import { Disclosure } from '../disclosure'

/** The tools of an MCP server, to search and to read. */
export function McpToolCatalog({ tools }: { tools: DevMcpTool[] }) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const [search, setSearch] = useState('')
  // Name of the one opened tool, or '' for none. Opening another closes the first, and tool names
  // have to be distinct, as they are also the keys of the rows.
  const [expanded, expand] = useState('')

  // Looks up the texts again only when the tools or the language function change, not on each key
  // typed into the search.
  const entries = useMemo(
    () =>
      tools.map((tool) => {
        const { name, title, description, annotations } = tool
        // The key is built from the tool's name, so tools the locale doesn't know are ordinary
        // here and fall back through defaultValue: title, then the title in the annotations, then
        // none; for the summary, description, then a fixed text.
        const texts = `mcpDev.catalog.tools.${name}`
        return {
          tool,
          title: t(`${texts}.title`, { defaultValue: title ?? annotations?.title ?? '' }),
          summary: t(`${texts}.summary`, { defaultValue: description ?? t('mcpDev.catalog.noDescription') }),
        }
      }),
    [tools, t],
  )
  // An empty search becomes '', which every string includes, so all tools are found without a
  // special case.
  const wanted = search.trim().toLocaleLowerCase()
  // The server's description is searched too, because a translated summary may hide words that the
  // user knows from it.
  const found = entries.filter(({ tool, title, summary }) =>
    [tool.name, title, summary, tool.description ?? ''].some((text) =>
      text.toLocaleLowerCase().includes(wanted),
    ),
  )

  return (
    <div className="kr-mcp-catalog">
      <Disclosure open={isOpen} onToggle={setOpen}>
        {t(isOpen ? 'mcpDev.catalog.hide' : 'mcpDev.catalog.show')} <small>{tools.length}</small>
      </Disclosure>
      {isOpen && (
        <>
          <div className="kr-mcp-search">
            <TextInput
              type="search"
              placeholder={t('mcpDev.catalog.search')}
              aria-label={t('mcpDev.catalog.search')}
              value={search}
              onChange={({ target }) => setSearch(target.value)}
            />
            {search && (
              <IconButton
                icon={<X />}
                label={t('mcpDev.catalog.clearSearch')}
                onClick={() => setSearch('')}
              />
            )}
          </div>
          <p>{t(found.length > 0 ? 'mcpDev.catalog.hint' : 'mcpDev.catalog.empty')}</p>
          <VirtualList
            className="kr-mcp-tools"
            label={t('mcpDev.catalog.show')}
            items={found}
            keyOf={({ tool }) => tool.name}
            rowHeight={72}
          >
            {({ tool, title, summary }) => {
              // Compared by name, not by position, so the same tool stays open while the search
              // moves the rows.
              const isExpanded = tool.name === expanded
              return (
                <div className="kr-mcp-tool">
                  <button
                    type="button"
                    aria-expanded={isExpanded}
                    onClick={() => expand(isExpanded ? '' : tool.name)}
                  >
                    {title && <strong>{title}</strong>} <code>{tool.name}</code>
                    <span>{summary}</span>
                  </button>
                  {isExpanded && <ToolDetails tool={tool} />}
                </div>
              )
            }}
          </VirtualList>
        </>
      )}
    </div>
  )
}

/**
 * Mounted only while its row is open, so closing a tool also folds its schema again.
 */
function ToolDetails({ tool: { description, annotations, inputSchema } }: { tool: DevMcpTool }) {
  const { t } = useTranslation()
  const [showsSchema, setShowsSchema] = useState(false)
  // The schema is whatever the server sent. Anything but a record under properties counts as no
  // parameters, and the text then tells an empty schema from a missing one.
  const properties = Object.entries(isRecord(inputSchema?.properties) ? inputSchema.properties : {})
  // A list of property names; in any other form no parameter is marked as required.
  const required = Array.isArray(inputSchema?.required) ? inputSchema.required : []
  return (
    <div className="kr-mcp-tool-details">
      {(annotations?.readOnlyHint || annotations?.destructiveHint) && (
        <p>
          {annotations.readOnlyHint && <mark>{t('mcpDev.catalog.readOnly')}</mark>}
          {annotations.destructiveHint && <mark data-tone="warning">{t('mcpDev.catalog.destructive')}</mark>}
        </p>
      )}
      {description && (
        <>
          <h3>{t('mcpDev.catalog.sourceDescription')}</h3>
          <p>{description}</p>
        </>
      )}
      <h3>{t('mcpDev.catalog.parameters')}</h3>
      {properties.length === 0 && (
        <p>{t(inputSchema ? 'mcpDev.catalog.noParameters' : 'mcpDev.catalog.noSchema')}</p>
      )}
      <dl>
        {properties.map(([name, schema]) => {
          // JSON Schema also allows true or false in place of a property's schema; such a one is
          // shown with a dash for its type. The type may be one name or a list, so ['string',
          // 'null'] reads 'string | null' after flattening.
          const { type, description: text } = isRecord(schema) ? schema : {}
          return (
            <div key={name}>
              <dt>
                <code>{name}</code> <small>{[type ?? '—'].flat().join(' | ')}</small>
                {required.includes(name) && <mark>{t('mcpDev.catalog.required')}</mark>}
              </dt>
              <dd>{typeof text === 'string' ? text : t('mcpDev.catalog.noDescription')}</dd>
            </div>
          )
        })}
      </dl>
      {inputSchema && (
        <Disclosure open={showsSchema} onToggle={setShowsSchema}>
          {t('mcpDev.catalog.schema')}
        </Disclosure>
      )}
      {showsSchema && <pre>{JSON.stringify(inputSchema, null, 2)}</pre>}
    </div>
  )
}
