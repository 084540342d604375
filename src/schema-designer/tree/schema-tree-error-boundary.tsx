/*
 * Shows a notice in place of its children when one of them throws while rendering, and reports the
 * error to `onError`. The button clears the message and so renders the children anew; if they
 * throw again, the notice returns.
 */
import { Component, type ReactNode } from 'react'
import { errorText } from '../../base/error-text'
import { Button } from '../../ui-kit/button'
import { Notice } from '../../ui-kit/notice'
import { type ReportError, report } from '../model/guard'

interface Props {
  onError?: ReportError
  children: ReactNode
}

export class SchemaTreeErrorBoundary extends Component<Props, { message?: string }> {
  override state: { message?: string } = {}

  static getDerivedStateFromError(cause: unknown) {
    return { message: errorText(cause) }
  }

  override componentDidCatch(cause: unknown) {
    report(this.props.onError, { scope: 'render', message: errorText(cause), cause })
  }

  override render() {
    const { message } = this.state
    // Compares with undefined, so that an error with an empty text still shows the notice.
    if (message === undefined) return this.props.children
    return (
      <Notice variant="danger" title="Schema view stopped responding">
        <p>{message}</p>
        <Button size="xs" onClick={() => this.setState({ message: undefined })}>
          Reload view
        </Button>
      </Notice>
    )
  }
}
