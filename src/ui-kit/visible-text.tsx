/*
 * Draws the plain pieces of a text as they are, and each hidden character as a marked span with
 * its code and a translated title.
 */
import { useTranslation } from 'react-i18next'
import { type HiddenCharacter, visiblePieces } from '../base/hidden-characters'
import './visible-text.css'

/** Somebody else's text, in which nothing stays hidden and nothing turns around. */
export const VisibleText = ({ children }: { children: string }) =>
  visiblePieces(children).map((piece, index) =>
    typeof piece === 'string' ? piece : <Hidden key={index} character={piece} />,
  )

/**
 * Its own component, so the translation hook runs once per hidden character.
 */
function Hidden({ character: { code, isTurning } }: { character: HiddenCharacter }) {
  const { t } = useTranslation()
  return (
    <span
      className="kr-hidden-character"
      dir="ltr"
      data-turning={isTurning || undefined}
      title={t(isTurning ? 'baseUi.turningCharacter' : 'baseUi.hiddenCharacter')}
    >
      {code}
    </span>
  )
}
