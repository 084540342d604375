/*
 * Finds security schemes and server variables that are used but not declared, and parameters,
 * tags, paths and operation ids that occur twice. `clashesIn` prepares a checker for one document;
 * its generators yield issues as they are read. The maps of paths and operation ids are shared by
 * all calls of `ofPathItem`, so each result must be read to its end, and each path item asked for
 * once: a second time it would clash with itself.
 */
import { isRecord, type JsonObject, recordOf, textOf } from '../../base/record'
import { formatOperationRef } from '../operation-ref'
import { listOperations, operationKeyPath } from '../path-item'
import { dereference, dereferencePath } from '../references/resolve-reference'
import { detectVersion } from '../version'
import type { ValidationIssue } from './issue'

/**
 * What OpenAPI forbids and no schema can say: names that are taken, and names of nothing. Programs that are generated of
 * such a document don't compile. Ask for one path item after the other.
 */
export function clashesIn(document: JsonObject) {
  // Each map leads to the first holder, which messages about later ones name.
  const operationIds = new Map<string, string>()
  const templates = new Map<string, string>()
  const schemes = recordOf(
    document.swagger === undefined
      ? recordOf(document.components).securitySchemes
      : document.securityDefinitions,
  )
  // Since 3.2 the address of a scheme may stand in place of its name.
  const mayBeAddress = detectVersion(document) === '3.2'

  function* securityIssues(security: unknown, path: string[]): Generator<ValidationIssue> {
    if (!Array.isArray(security)) return
    for (const [at, requirement] of security.entries()) {
      for (const name of Object.keys(recordOf(requirement))) {
        // In 3.2 `other.yaml#/Key` passes undeclared, as it may be an address; before, it is an
        // issue. Own members only, so that `toString` doesn't count as declared.
        if (Object.hasOwn(schemes, name) || (mayBeAddress && /[/#.]/.test(name))) continue
        yield {
          path: [...path, String(at), name],
          message: `The security scheme "${name}" is not declared in this document`,
        }
      }
    }
  }

  function* parameterIssues(parameters: unknown, path: string[]): Generator<ValidationIssue> {
    if (!Array.isArray(parameters)) return
    // New for each list: an operation may repeat a parameter of its path item, which overrides it.
    const seen = new Set<string>()
    for (const [at, value] of parameters.entries()) {
      // References are followed first, so a parameter and a reference to an equal one clash. The
      // issue still points at the entry in the list.
      const parameter = dereference(value, document)
      if (!isRecord(parameter) || !parameter.name || !parameter.in) continue
      const { name, in: place } = parameter
      // The place is part of the key: `id` in the path and `id` in the query are two parameters.
      const key = `${place} ${name}`
      if (seen.has(key)) {
        const message = `The ${textOf(place)} parameter "${textOf(name)}" stands in this list twice`
        yield { path: [...path, String(at)], message }
      }
      seen.add(key)
    }
  }

  function* tagIssues(): Generator<ValidationIssue> {
    if (!Array.isArray(document.tags)) return
    const seen = new Set<unknown>()
    for (const [at, tag] of document.tags.entries()) {
      const name = textOf(recordOf(tag).name)
      // Tags without a name are passed over, however many there are.
      if (name && seen.has(name))
        yield { path: ['tags', String(at), 'name'], message: `The tag "${name}" is declared twice` }
      seen.add(name)
    }
  }

  function* serverIssues(servers: unknown, path: string[]): Generator<ValidationIssue> {
    if (!Array.isArray(servers)) return
    for (const [at, server] of servers.entries()) {
      const { url, variables } = recordOf(server)
      for (const [, name = ''] of textOf(url).matchAll(/\{([^{}]+)\}/g)) {
        if (Object.hasOwn(recordOf(variables), name)) continue
        yield {
          path: [...path, String(at), 'url'],
          message: `The variable "${name}" of this address is not declared`,
        }
      }
    }
  }

  return {
    *ofDocument() {
      yield* serverIssues(document.servers, ['servers'])
      yield* securityIssues(document.security, ['security'])
      yield* tagIssues()
    },

    *ofPathItem(root: string, template: string, value: unknown): Generator<ValidationIssue> {
      const place = [root, template]
      // Only keys of `paths` are templates; names under other roots are not compared.
      if (root === 'paths') {
        // The names of variables don't tell paths apart: `/pets/{id}` and `/pets/{petId}` both
        // become `/pets/{}`.
        const form = template.replaceAll(/\{[^}]*\}/g, '{}')
        const other = templates.get(form)
        if (other === undefined) templates.set(form, template)
        else yield { path: place, message: `"${template}" and "${other}" are the same path` }
      }
      // Issues inside a referenced path item are reported below the path that refers to it.
      const pathItem = dereferencePath(value, document)
      if (!isRecord(pathItem)) return
      yield* serverIssues(pathItem.servers, [...place, 'servers'])
      yield* parameterIssues(pathItem.parameters, [...place, 'parameters'])
      for (const [method, operation] of listOperations(pathItem)) {
        const path = [...place, ...operationKeyPath(method, pathItem)]
        yield* serverIssues(operation.servers, [...path, 'servers'])
        yield* securityIssues(operation.security, [...path, 'security'])
        yield* parameterIssues(operation.parameters, [...path, 'parameters'])
        const id = textOf(operation.operationId)
        // The id is optional, so operations without one can't clash.
        if (!id) continue
        const other = operationIds.get(id)
        if (other === undefined) operationIds.set(id, formatOperationRef(method, template))
        else yield { path: [...path, 'operationId'], message: `${other} has the operationId "${id}", too` }
      }
    },
  }
}
