/*
 * Shows the logo as a decorative image whose defaults the caller's props override.
 */
import type { ComponentProps } from 'react'
import logo from '../base/app-logo.svg'

export function AppLogo(props: ComponentProps<'img'>) {
  return <img src={logo} alt="" width={24} height={24} draggable={false} {...props} />
}
