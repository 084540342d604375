import type { JsonObject } from '../../base/record'
import type { Field, Type, TypeCode } from '../code'
import type { Value } from '../program/values'

/** How a language writes its values as JSON. */
export interface TypeRules {
  /** Its own types and those of well-known packages, by their names. */
  basics: Record<string, JsonObject>
  /** Enumerations of its own, with their choices from 0 on. */
  choices?: Record<string, readonly string[]>
  /** Generic types that hold others: a promise of a user is written as a user. */
  holds: Record<string, Holding>
  /** Generic types of packages that add something of their own: a page of users and how many there are. */
  wraps?: Record<string, (held: JsonObject, instead?: Habits['instead']) => JsonObject>
  /** The well-known type that one of another package builds on, by its name. */
  alike?(name: string): string | undefined
  /** The fields that are written of a type, where its methods matter, too. */
  written?(owner: TypeCode, habits: Habits): readonly Field[]
  /**
   * A field as a property of an object; undefined for one that stays inside.
   * @param isSent in a request, where that may differ from an answer
   */
  property(field: Field, owner: TypeCode, isSent?: boolean): Property | undefined
  /** Whether a type itself says that it is read otherwise than it is written. */
  readsOtherwise?(owner: TypeCode): boolean
  /** Whether data of a type may have members that it doesn't name. */
  takesMore?(owner: TypeCode): boolean
  /** Properties of the types above one that it takes out. */
  hides?(owner: TypeCode, spelling: string | undefined): readonly string[]
  /** How the names of all fields are spelled in JSON, where their type says it. */
  spelling?(owner: TypeCode, isSent?: boolean): string | undefined
  /** What a function gives back that isn't here, by its path: `hex.EncodeToString()`. */
  gives?(path: string): JsonObject | undefined
  /** The usual name of a field in JSON, where the code sets none. */
  usual?(name: string): string
  /** What stands for a choice of an enumeration. */
  choice(field: Field, owner: TypeCode, habits: Habits): string | number | undefined
  /** The type of all choices, where what stands for them can't be told. */
  chosen?(owner: TypeCode, habits: Habits): Type | undefined
  /** The method by which a type writes itself; an open one writes a text, others give what is written. */
  writer?: Writer | readonly Writer[] | ((owner: TypeCode) => Writer | readonly Writer[] | undefined)
  /** The type that all values of this one are turned into before they are written. */
  writtenAs?(owner: TypeCode): Type | undefined
  /** A type with what other code says of it. */
  mixed?(owner: TypeCode, habits: Habits): TypeCode
  /** A type with what those that it builds on say of its members. */
  below?(owner: TypeCode, above: readonly TypeCode[]): TypeCode
  /**
   * The class that writes all that has a type.
   * @param added those that the program has added for types, by their names
   */
  converter?(owner: TypeCode, added: () => ReadonlyMap<string, string>): Writing | undefined
  /** The types that one stands for, each under a name of its own in a property that tells them apart. */
  kinds?(owner: TypeCode): Kinds | undefined
  /** Whether a value of this type is written as the type that it was made as, and not as this one. */
  isWrittenAsOwn?(owner: TypeCode, habits: Habits): boolean
  /** What tells a type from its neighbours, where those say nothing else. */
  kindNamed?(kind: TypeCode): string
  /** Nothing that has this type is written. */
  isUnseen?(owner: TypeCode): boolean
  /** The type of what a choice holds, where the names of its fields hang on the choice. */
  held?(field: Field, owner: TypeCode): Type | undefined
  /** How a choice that holds something is written; without this rule none does. */
  tagged?(owner: TypeCode): Tagging
}

/** A class writes a value in its own way. */
export interface Writing {
  type: Type
  /** What that is, by the code of the class and of those that it builds on; undefined if it is what would be written anyway. */
  as(code: TypeCode, above: readonly TypeCode[]): JsonObject | undefined
  /** The same of a class that a package brings. */
  known?: JsonObject
  /** It writes each item of a list or a map. */
  each?(item: JsonObject): JsonObject
}

export interface Writer {
  method: string
  /** A field may be called so, and what that holds is written. */
  mayBeField?: true
  isOpen?: true
  /** What its code writes, where the method gives something else back. */
  gives?(value: Value): Value | undefined
  /** The same, as far as the text of the method says it. */
  says?(source: string): JsonObject | undefined
}

export interface Kinds {
  tag?: string | undefined
  /** Without any, all subtypes are meant. */
  of?: { type: Type; name?: string | undefined }[]
}

/** `{"kind": "sold", "price": 3}` has its choice within, `{"kind": "sold", "of": {…}}` beside, `{"sold": {…}}` around. */
export interface Tagging {
  tag?: string | undefined
  content?: string | undefined
  /** The written value does not name the choice. */
  isBare?: boolean
}

/** What isn't written of a property: null, also what is empty, or any usual value, such as 0. */
export type Omits = 'nothing' | 'null' | 'empty' | 'usual'

/** What a program says once of all that it writes as JSON. */
export interface Habits {
  /** Tells those parts of a program apart that write the same types in different ways. */
  writer?: string
  /** How the names of fields are spelled. */
  spelling?: string | undefined
  /** C#: names that attributes set begin with a small letter, too. */
  lowersNamed?: boolean
  /** How the choices of enumerations are spelled, where they are written by name. */
  choices?: string | undefined
  omits?: Omits | undefined
  /** Schemas that replace those of some types within an object, by the names of the types. */
  instead?: Record<string, JsonObject>
  /** Python: requests may leave out what may be null, as pydantic 1 had it. */
  lacksNulls?: boolean
  /** Also fields without a getter may be written. */
  hasAllFields?: boolean
  /** C#: Newtonsoft's package writes, with marks of its own; `false` if it surely doesn't. */
  isNewtonsoft?: boolean
  /** Go: generated types are sent as messages between servers. */
  hasMessages?: boolean
  /** Java: getters say nothing. */
  hasOnlyFields?: boolean
  /** Java: what other classes say of types that have no annotations, by the names of these. */
  mixins?: ReadonlyMap<string, TypeCode> | undefined
  /** Java: the package that writes JSON, if it isn't Jackson. */
  language?: 'fastjson' | 'fastjson2' | 'gson' | 'jaxb' | 'jaxb-wrapping' | undefined
  /** Java: the views that an answer shows; what belongs to none of them is left out. */
  views?: ReadonlySet<string> | undefined
  /** Java: Jackson knows the names of parameters, as Spring Boot has it set up. */
  knowsParameters?: boolean
  /** Java: what Hibernate hasn't fetched from the database yet is written as null. */
  lacksUnfetched?: boolean
  /** Java: the program's own constraints that null doesn't fulfil. */
  refusingNull?: ReadonlySet<string>
}

export type Holding = 'itself' | 'list' | 'map' | 'nullable'

export interface Property {
  name: string
  /** The code says that name itself. */
  isNamed?: boolean
  required: boolean
  /** It is always written in answers, but requests are not checked for it. */
  isGiven?: boolean
  /** The groups of constraints that require it in requests; undefined for one that is always required. */
  groups?: readonly string[]
  /** Nobody checks whether what it holds is whole. */
  isUnchecked?: boolean
  /** It is written as this, whatever its type says. */
  instead?: JsonObject
  /** That is so only because of how databases hand over long integers. */
  isLong?: boolean
  /** The method of its type that gives what is written. */
  method?: string
  by?: Writing
  /** Requests bring it as another type than answers. */
  taken?: Type | undefined
  /** A class reads it from requests in its own way. */
  reader?: Writing | undefined
  /** The type of the field behind a getter, where the getter's own type is unknown. */
  held?: Type
  /** What else is said of it: limits, a description, its format. */
  schema?: JsonObject
  /** It may be null, though its type does not say so; some fields only in answers. */
  isNullable?: boolean | 'answered'
  /** A request has to bring something else than null for it, whatever its type says. */
  refusesNull?: boolean
  /** Where that is something else than for all others. */
  omits?: Omits | undefined
  /** The spelling of its choices, where this field writes them by name, whatever its type says. */
  choices?: string
  /** Its members belong to the object around it. */
  isFlat?: boolean
  /** What the names of these members begin and end with there. */
  around?: readonly unknown[]
  /** It holds rows of another table, which are there only if the program asks for them. */
  isRelated?: boolean
  /** The members that are left out of what it holds. */
  without?: readonly unknown[]
  /** Requests may bring these, too. */
  isTakenWhole?: boolean
}
