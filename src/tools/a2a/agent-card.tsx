/*
 * Fetches an agent's card from its address, shows it, and lets the user take over one of its
 * interfaces or save the card in the configuration. `AgentCard` owns what outlives a change of
 * address, the trusted keys and the card saved at the start, while `CardOfAddress` is mounted anew
 * for each address and owns the fetched card, the error and the running request. Nothing fetched
 * reaches `config` until a button is pressed. What a card contains is unchecked input, so fields
 * are tested for their type before use.
 */
import { memo, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { cutOff } from '../../base/clipped'
import { errorText } from '../../base/error-text'
import { isRecord, type JsonObject, textOf } from '../../base/record'
import { said } from '../../locales/said'
import { Button } from '../../ui-kit/button'
import { TextInput } from '../../ui-kit/text-input'
import { CardSignature } from './card-signature'
import { loadAgentCard } from './load-agent-card'
import { ServerDownload } from './server-download'

interface AgentCardProps {
  config: JsonObject
  onChange: (config: JsonObject) => void
  readOnly: boolean
  /** Earlier versions of the protocol sign otherwise. */
  canVerify: boolean
}

/** Where the agent's card lies, and the card: the saved one, until another is fetched. */
export function AgentCard(props: AgentCardProps) {
  const { t } = useTranslation()
  const { config, onChange, readOnly } = props
  const address = typeof config.agentCardUrl === 'string' ? config.agentCardUrl : ''
  // Kept from the first render and never set again, so that the saved card stays tied to the
  // address it was found with. Typing another address hides it, and returning to the first shows
  // it again.
  const [saved] = useState({ address, card: config.agentCard })
  // Lives above the part that is keyed by address, or the keys would be lost with each change of
  // it.
  const [trustedKeys, setTrustedKeys] = useState('')
  return (
    <>
      <label>
        <span>{t('a2a.cardUrl')}</span>
        <TextInput
          value={address}
          disabled={readOnly}
          onChange={(event) => onChange({ ...config, agentCardUrl: event.target.value })}
        />
      </label>
      <CardOfAddress
        // Another address ends what was asked of this one, and shows nothing of it.
        key={address}
        {...props}
        address={address}
        saved={saved.address === address && isRecord(saved.card) ? saved.card : undefined}
        trustedKeys={trustedKeys}
        onTrustedKeys={setTrustedKeys}
      />
    </>
  )
}

interface CardOfAddressProps extends AgentCardProps {
  address: string
  saved: JsonObject | undefined
  trustedKeys: string
  onTrustedKeys: (keys: string) => void
}

/**
 * Typed as `unknown[]` so that `includes` accepts a value of the card that hasn't been checked
 * yet.
 */
const bindings: unknown[] = ['JSONRPC', 'HTTP+JSON', 'GRPC']
/** More than an honest agent has to say. What is longer would hold up the window. */
const mostInterfaces = 32
const mostCharacters = 100_000

/**
 * `signature` gathers the remaining props, `canVerify` and the trusted keys with their setter,
 * which go on to `CardSignature` as they are.
 */
function CardOfAddress({ config, onChange, readOnly, address, saved, ...signature }: CardOfAddressProps) {
  const { t } = useTranslation()
  const [card, setCard] = useState(saved)
  const [error, setError] = useState<string>()
  const [isLoading, setLoading] = useState(false)
  const loading = useRef<AbortController>(undefined)
  // Unmounting, which a new address brings about, aborts the request that is still running.
  useEffect(() => () => loading.current?.abort(), [])

  async function load() {
    const mine = new AbortController()
    loading.current = mine
    setLoading(true)
    setError(undefined)
    // The old card goes before the new one is asked for, so a failed request leaves an error and
    // no outdated card.
    setCard(undefined)
    try {
      const endpoint = typeof config.endpoint === 'string' && config.endpoint ? config.endpoint : undefined
      const url = new URL(address || '/.well-known/agent-card.json', endpoint)
      // Two things can end the request, but only `mine` silences it. After 15 seconds the timeout
      // makes it fail while `mine` isn't aborted, so the user sees an error.
      const loaded = await loadAgentCard(url, AbortSignal.any([mine.signal, AbortSignal.timeout(15_000)]))
      // The card may arrive although its address is no longer shown; it is then dropped.
      if (!mine.signal.aborted) setCard(loaded)
    } catch (failure) {
      if (!mine.signal.aborted) setError(errorText(failure))
    }
    if (!mine.signal.aborted) setLoading(false)
  }

  // Offers only interfaces that the button below can apply: version 1.0, a known binding and a URL
  // in text. The limit counts after these tests, so unusable entries don't take the place of
  // usable ones.
  const interfaces = (Array.isArray(card?.supportedInterfaces) ? card.supportedInterfaces : [])
    .filter(isRecord)
    .filter(
      ({ url, protocolBinding, protocolVersion }) =>
        protocolVersion === '1.0' && bindings.includes(protocolBinding) && typeof url === 'string',
    )
    .slice(0, mostInterfaces)
  return (
    <>
      <Button disabled={readOnly || isLoading} onClick={() => void load()}>
        {t(isLoading ? 'a2a.loading' : 'a2a.loadCard')}
      </Button>
      {error && <p role="alert">{said(error)}</p>}
      {card && (
        <section aria-label={t('a2a.card')}>
          <h3>{(typeof card.name === 'string' && card.name) || t('a2a.card')}</h3>
          {typeof card.description === 'string' && <p>{card.description}</p>}
          <footer>
            {interfaces.map(({ url, protocolBinding }) => (
              <Button
                key={`${textOf(protocolBinding)} ${textOf(url)}`}
                size="xs"
                title={textOf(url)}
                disabled={readOnly}
                onClick={() =>
                  onChange({
                    ...config,
                    version: '1.0',
                    binding: protocolBinding,
                    endpoint: url,
                    method: 'SendMessage',
                  })
                }
              >
                {t('a2a.useInterface')} {textOf(protocolBinding)}
              </Button>
            ))}
          </footer>
          <CardSignature card={card} {...signature} />
          <details>
            <summary>{t('a2a.cardDetails')}</summary>
            <CardText card={card} />
          </details>
          <Button
            size="xs"
            disabled={readOnly || JSON.stringify(card) === JSON.stringify(config.agentCard)}
            onClick={() => onChange({ ...config, agentCard: card })}
          >
            {t('a2a.saveCard')}
          </Button>
        </section>
      )}
      <ServerDownload agentName={card?.name} />
    </>
  )
}

/**
 * Memoised by the card object, so that other changes on the page, such as typing keys, don't write
 * out a long card again.
 */
const CardText = memo(function CardText({ card }: { card: JsonObject }) {
  const line = JSON.stringify(card)
  // A card whose compact form is already too long isn't indented, which would only cost time and
  // leave less of it visible. Indenting can also push a shorter one over the limit, so both forms
  // go through `cutOff`.
  const text = line.length > mostCharacters ? line : JSON.stringify(card, null, 2)
  return <pre>{cutOff(text, mostCharacters)}</pre>
})
