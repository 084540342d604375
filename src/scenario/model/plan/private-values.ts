import { isSecretValue, spokenName } from '../../../base/secret-name'
import { removed } from '../../../openapi/secrets/stand-in'
import type { DataRow } from './scenario-plan'

/** Columns that mostly tell of a person. */
const personalName =
  /(?:^| )(?:(?:first|last|full|family|given|sur|user|nick|middle|maiden)? ?name|user|login|e ?mail|mail|phone|mobile|tel(?:ephone)?|fax|address|street|zip|post(?:al)? ?code|birth(?:day| ?date)?|dob|iban|bic|account|card|ssn|passport|tax ?id|person|customer|patient|employee|owner|contact|gender|salary|vorname|nachname|telefon|adresse|straße|geburtstag|nom|prénom|nombre|apellidos?|correo)(?: number| no| id)?$/

/** A mail address, a phone number, which no date is, or a bank account. */
const personalForm =
  /@|^(?!\d{4}-\d\d-\d\d$|\d\d?([./])\d\d?\1\d{4}$)\+?\d[\d ()/.-]{6,}\d$|^[A-Z]{2}\d{2}[A-Z\d ]{10,}$/

/** Whether a cell of test data is nobody's business but its user's. */
const isPrivate = (name: string, value: string): boolean =>
  value !== '' &&
  (isSecretValue(name, value) || personalName.test(spokenName(name)) || personalForm.test(value.trim()))

/** All that a model needs to see of many rows: what each column holds. */
export const shownRow = (row: DataRow): DataRow =>
  Object.fromEntries(
    Object.entries(row).map(([name, cell]) => [name, isPrivate(name, cell) ? removed : cell]),
  )

export const privateCells = (rows: readonly DataRow[]): string[] =>
  rows.flatMap((row) => Object.entries(row).flatMap(([name, cell]) => (isPrivate(name, cell) ? cell : [])))
