import type { Field } from '../code'
import { anyObject, anything, format, markOf, string, textArgument } from './basics'
import type { Habits } from './rules'

// Generated types of Go have tags for `encoding/json`, but that isn't what reads and writes messages between servers:
// there, `page_size` is `pageSize`, and a choice has its name.

export const sentAsMessages: Habits = {
  writer: 'protobuf',
  hasMessages: true,
  instead: {
    Timestamp: format('date-time'),
    Duration: string,
    FieldMask: string,
    Struct: anyObject,
    Value: anything,
  },
}

/** `protobuf:"varint,2,opt,name=page_size,json=pageSize,proto3"` */
export function fieldSent(field: Field): Field[] {
  const said = textArgument(markOf(field, 'protobuf')) ?? ''
  const called = /,json=(\w+)/.exec(said)?.[1] ?? /,name=(\w+)/.exec(said)?.[1]
  // `Expires isGrant_Expires` with `protobuf_oneof:"expires"` is one of several fields, each with its own name.
  const tag = called
    ? `${called},omitempty`
    : markOf(field, 'protobuf_oneof')
      ? ',inline,omitempty'
      : undefined
  return tag
    ? [{ ...field, marks: [{ name: 'json', args: [{ value: { is: 'text', value: tag } }], line: 0 }] }]
    : []
}
