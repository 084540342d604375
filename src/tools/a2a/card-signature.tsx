import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { JsonObject } from '../../base/record'
import { Button } from '../../ui-kit/button'
import { TextArea } from '../../ui-kit/text-area'
import { verifyAgentCardSignature } from './verify-agent-card'

interface CardSignatureProps {
  card: JsonObject
  canVerify: boolean
  trustedKeys: string
  onTrustedKeys: (keys: string) => void
}

const placeholder = '{ "keys": [{ "kid": "…", "kty": "EC", "crv": "P-256", "x": "…", "y": "…" }] }'

/** Whether the card comes from whom it says, checked with keys that the user has pasted. They are kept nowhere. */
export function CardSignature({ card, canVerify, trustedKeys, onTrustedKeys }: CardSignatureProps) {
  const { t } = useTranslation()
  const [outcome, setOutcome] = useState<{ verified?: string }>()
  const [isVerifying, setVerifying] = useState(false)
  const generation = useRef(0)
  useEffect(() => {
    // An answer about other inputs says nothing of these.
    generation.current++
    setOutcome(undefined)
    setVerifying(false)
  }, [card, canVerify, trustedKeys])

  async function verify() {
    const mine = ++generation.current
    setVerifying(true)
    setOutcome(undefined)
    const result = await verifyAgentCardSignature(card, trustedKeys).catch(() => undefined)
    if (mine !== generation.current) return
    setVerifying(false)
    setOutcome({ verified: result && [t('a2a.verified'), result.algorithm, result.kid].join(' · ') })
  }

  const isSigned = Array.isArray(card.signatures) && card.signatures.length > 0
  return (
    <>
      <p role="status">{outcome?.verified ?? t(isSigned ? 'a2a.unverified' : 'a2a.unsigned')}</p>
      <details>
        <summary>{t('a2a.verify')}</summary>
        <p>{t('a2a.trustHint')}</p>
        <TextArea
          rows={5}
          maxLength={65_536}
          aria-label={t('a2a.trustedKeys')}
          placeholder={placeholder}
          value={trustedKeys}
          onChange={(event) => onTrustedKeys(event.target.value)}
        />
        <Button
          size="xs"
          loading={isVerifying}
          disabled={!canVerify || !trustedKeys.trim()}
          onClick={() => void verify()}
        >
          {t('a2a.verify')}
        </Button>
        {outcome && !outcome.verified && <p role="alert">{t('a2a.verificationFailed')}</p>}
      </details>
    </>
  )
}
