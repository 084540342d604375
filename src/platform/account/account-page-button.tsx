import { onOfficialSite } from '../../base/web-addresses'
import { Button, type ButtonProps } from '../../ui-kit/button'
import { openExternal } from '../open-external'

const accountPage = onOfficialSite('/account')

/** Leads to the user's plan of the hosted service, where the product has a site. */
export const AccountPageButton = (props: Omit<ButtonProps, 'onClick'>) =>
  accountPage ? <Button {...props} onClick={() => void openExternal(accountPage)} /> : null
