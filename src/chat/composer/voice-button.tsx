import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { resolveReplyLocale } from '../../ai/reply-languages'
import { isOwnWindow } from '../../platform/is-desktop'
import { IconButton } from '../../ui-kit/icon-button'
import { Mic } from '../../ui-kit/icons'

interface Recognizer {
  lang: string
  onresult: (event: { results: { [index: number]: { [index: number]: { transcript: string } } } }) => void
  onend: () => void
  onerror: () => void
  start: () => void
  stop: () => void
}
type SpeechWindow = Partial<Record<'SpeechRecognition' | 'webkitSpeechRecognition', new () => Recognizer>>

interface VoiceButtonProps {
  /** In which the user speaks: one of the reply languages. */
  language: string
  onSaid: (text: string) => void
}

/** Writes down what somebody says, where the browser can; our own window has nobody who listens. */
export function VoiceButton({ language, onSaid }: VoiceButtonProps) {
  const { t } = useTranslation()
  const [isListening, setListening] = useState(false)
  const recognizer = useRef<Recognizer>(undefined)
  useEffect(() => () => recognizer.current?.stop(), [])

  const { SpeechRecognition, webkitSpeechRecognition } = window as SpeechWindow
  const Recognition = SpeechRecognition ?? webkitSpeechRecognition
  if (!Recognition && !isOwnWindow()) return null

  const toggle = () => {
    if (isListening) return recognizer.current!.stop()
    const listener = new Recognition!()
    recognizer.current = listener
    listener.lang = resolveReplyLocale(language)
    listener.onresult = ({ results }) => {
      const said = results[0]?.[0]?.transcript
      if (said) onSaid(said)
    }
    listener.onend = () => setListening(false)
    listener.onerror = listener.onend
    listener.start()
    setListening(true)
  }
  const title = isOwnWindow() ? 'voiceBrowserOnly' : isListening ? 'voiceStop' : 'voice'
  return (
    <IconButton
      icon={<Mic />}
      label={t('aiChat.composer.voice')}
      title={t(`aiChat.composer.${title}`)}
      active={isListening}
      disabled={isOwnWindow()}
      onMouseDown={(event) => event.preventDefault()}
      onClick={toggle}
    />
  )
}
