/*
 * Gives JSON schemas for types that applications use from packages, where the program holds no
 * declaration to read. The tables above `appTypes` are built from a few shared groups of fields,
 * and `appTypes` maps type names to functions that make the schema for one program and its type
 * arguments. Some of these return undefined unless the program shows signs of the package or
 * setting they depend on.
 */
import type { JsonObject } from '../../../base/record'
import type { Knowledge, Tracing } from '../../program/natives'
import type { Typed } from '../../program/values'
import { binary, boolean, double, each, format, int32, int64, string } from '../../types/basics'
import { allGiven, orNothing } from '../../types/csharp'
import { schemasOf } from '../../types/schemas'
import { sets } from './aspnet-asked'
import { hasModules } from './aspnet-programs'

// What services of applications give back and take: types of their package that those of a program build on.

const someone = orNothing('string', 'uuid')
const anything: JsonObject = { type: 'object', additionalProperties: true }
const extra = { extraProperties: anything }
const created = { creationTime: format('date-time'), creatorId: someone }
const changed = {
  ...created,
  lastModificationTime: orNothing('string', 'date-time'),
  lastModifierId: someone,
}
/**
 * Each group holds the one before it: two fields for created, four for changed, seven here.
 * `FullAuditedEntityDto<Guid>` thus has eight with its `id`.
 */
const dropped = {
  ...changed,
  isDeleted: boolean,
  deleterId: someone,
  deletionTime: orNothing('string', 'date-time'),
}
const audits: Record<string, Record<string, JsonObject>> = {
  '': {},
  CreationAudited: created,
  Audited: changed,
  FullAudited: dropped,
}
/**
 * Only aggregate roots have the stamp; extensible DTOs take just `extraProperties`.
 */
const root = { ...extra, concurrencyStamp: string }

/** What a thing has beside its key, whose type is named: `FullAuditedEntityDto<Guid>`. */
const things: Record<string, Record<string, JsonObject>> = Object.fromEntries(
  Object.entries(audits).flatMap(([name, own]) => [
    [`${name}EntityDto`, own],
    [`${name}Entity`, own],
    [`Extensible${name}EntityDto`, { ...extra, ...own }],
    [`${name}AggregateRoot`, { ...root, ...own }],
  ]),
)

/**
 * The requests grow by one field at a time: `maxResultCount`, then `skipCount`, then `sorting`,
 * which alone may be null.
 */
const page = { maxResultCount: int32 }
const asked: Record<string, Record<string, JsonObject>> = {
  LimitedResultRequestDto: page,
  PagedResultRequestDto: { ...page, skipCount: int32 },
  PagedAndSortedResultRequestDto: { ...page, skipCount: int32, sorting: orNothing('string') },
}

/**
 * Without a type argument, the items may be anything.
 */
const listOf = (tracer: Tracing, type: Typed | undefined): JsonObject => ({
  type: 'array',
  items: type ? schemasOf(tracer).ofType(type) : {},
})

/**
 * The shapes below hold only for programs that create this converter somewhere in their C# files;
 * for others, the types stay without a schema from here.
 */
const writesGeoJson = sets(/\bnew\s+(?:[\w.]+\.)?GeoJsonConverterFactory\(/)
/** How deep the numbers of each shape stand. */
const depths = { Point: 1, MultiPoint: 2, LineString: 2, MultiLineString: 3, Polygon: 3, MultiPolygon: 4 }
const shapes = Object.fromEntries(
  Object.entries(depths).map(([name, depth]) => {
    let coordinates: JsonObject = double
    // Each round wraps one more array around the number: a `Point` is a list of numbers, a
    // `Polygon` a list of lists of lists.
    for (let at = 0; at < depth; at++) coordinates = { type: 'array', items: coordinates }
    return [name, allGiven({ type: { type: 'string', enum: [name] }, coordinates })]
  }),
)
const anyShape: JsonObject = { anyOf: Object.values(shapes) }

export const appTypes: Knowledge['types'] = {
  ...Object.fromEntries(
    Object.entries({ ...shapes, Geometry: anyShape }).flatMap(([name, shape]) =>
      [name, `NetTopologySuite.Geometries.${name}`].map((one) => [
        one,
        (tracer) => (writesGeoJson(tracer) ? shape : undefined),
      ]),
    ),
  ),
  ...Object.fromEntries(
    Object.entries(things).map(([name, own]) => [
      name,
      (tracer, [type]) => allGiven({ ...(type && { id: schemasOf(tracer).ofType(type) }), ...own }),
    ]),
  ),
  ...Object.fromEntries(Object.entries(asked).map(([name, own]) => [name, () => allGiven(own)])),
  // The same open object as `extraProperties` above, for where the dictionary is named as a type.
  ExtraPropertyDictionary: () => anything,
  ...each('IRemoteStreamContent RemoteStreamContent', () => binary),
  // Other packages have these, too, and name their parts otherwise.
  ListResultDto: (tracer, [type]) =>
    hasModules(tracer) ? allGiven({ items: listOf(tracer, type) }) : undefined,
  PagedResultDto: (tracer, [type]) =>
    hasModules(tracer) ? allGiven({ items: listOf(tracer, type), totalCount: int64 }) : undefined,
}
