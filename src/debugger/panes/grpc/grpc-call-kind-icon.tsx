/*
 * Draws the icon of a gRPC call kind as an arrow up and an arrow down. One table gives each kind a
 * short name, which decides the extra arrow heads, and the key of its translated title.
 */
import { useTranslation } from 'react-i18next'
import type { GrpcCallKind } from '../../../request/model/grpc-call-kind'

/**
 * `satisfies` makes a kind without an entry a compile error, while `as const` keeps the label keys
 * literal for `t`.
 */
const kinds = {
  unary: { short: 'unary', labelKey: 'debug.grpc.kindUnary' },
  server_streaming: { short: 'server', labelKey: 'debug.grpc.kindServer' },
  client_streaming: { short: 'client', labelKey: 'debug.grpc.kindClient' },
  bidi_streaming: { short: 'bidi', labelKey: 'debug.grpc.kindBidi' },
} as const satisfies Record<GrpcCallKind, unknown>

/** Requests go up, responses come down; a second head stands for many. */
export function GrpcCallKindIcon({ kind }: { kind: GrpcCallKind }) {
  const { t } = useTranslation()
  // 'server_streaming' gives 'server', so only the arrow down gets a second head; 'bidi' gives one
  // to both arrows, 'unary' to neither.
  const { short, labelKey } = kinds[kind]
  return (
    <svg
      role="img"
      viewBox="0 0 14 14"
      width={14}
      height={14}
      fill="none"
      stroke="currentColor"
      strokeWidth={1.4}
      strokeLinecap="round"
      strokeLinejoin="round"
      data-kind={short}
      className="kr-grpc-kind"
    >
      <title>{t(labelKey)}</title>
      <path d="M4 12V2M1.5 4.5 4 2l2.5 2.5" />
      <path d="M10 2v10M7.5 9.5 10 12l2.5-2.5" />
      {(short === 'client' || short === 'bidi') && <path d="M1.5 8 4 5.5 6.5 8" />}
      {(short === 'server' || short === 'bidi') && <path d="M7.5 6 10 8.5 12.5 6" />}
    </svg>
  )
}
