/*
 * Gathers what is known of the libraries of one programming language, so that a program in that
 * language can be read with it. A fixed table holds an ordered list for each language, and
 * `librariesFor` spreads the list of the asked language into a new array. For JavaScript it adds
 * one more entry at the end, which is built from the program itself and so has no place in a table
 * that is made when the module loads.
 */
import type { LanguageId } from '../languages/languages'
import type { Knowledge } from '../program/natives'
import type { Program } from '../program/program'
import { checkerLibrary } from './checkers'
import { classTransformer } from './class-transformer'
import { csharpLibrary } from './csharp'
import { csharpStandard } from './csharp-standard'
import { csharpValidation } from './csharp-validation'
import { drizzleLibrary } from './drizzle'
import { requestChecks } from './express-validator'
import { goLibrary } from './go'
import { goSessions } from './go-sessions'
import { goSettings } from './go-settings'
import { javaLibrary } from './java'
import { scriptLibrary } from './javascript'
import { mongoose } from './mongoose'
import { phpLibrary } from './php'
import { fractalLibrary } from './php-fractal'
import { prismaLibrary } from './prisma'
import { pythonLibrary } from './python'
import { pythonBodies } from './python-bodies'
import { pythonEntryPoints } from './python-entry-points'
import { pythonFields } from './python-fields'
import { pythonFiles } from './python-files'
import { pythonMarshmallow } from './python-marshmallow'
import { pythonPydantic } from './python-pydantic'
import { pythonQueries } from './python-queries'
import { pythonRequests } from './python-requests'
import { pythonSchemas } from './python-schemas'
import { pythonSpectacular } from './python-spectacular'
import { pythonSqlalchemy } from './python-sqlalchemy'
import { pythonStandard } from './python-standard'
import { pythonTexts } from './python-texts'
import { requestSchemas } from './request-schemas'
import { rustLibrary } from './rust'
import { rustSettings } from './rust-settings'
import { argumentLibrary } from './script-arguments'
import { containerLibrary } from './script-containers'
import { fileLibrary } from './script-files'
import { forgeryLibrary } from './script-forgery'
import { keyLibrary } from './script-keys'
import { loaderLibrary } from './script-loaders'
import { resultLibrary } from './script-results'
import { sessionLibrary } from './script-sessions'
import { settingsLibrary } from './script-settings'
import { sqlDrivers } from './script-sql'
import { scriptStores } from './script-stores'
import { sequelize } from './sequelize'
import { typeorm } from './typeorm'

/**
 * The type `Record<LanguageId, …>` makes the compiler ask for a list here as soon as a language is
 * added to `LanguageId`. The lists are read-only and shared by all calls; a caller gets a new
 * array, but the entries in it are the same objects. For `go` that array holds `goLibrary`,
 * `goSettings` and `goSessions`, in this order. For `javascript` it holds the twenty entries below
 * and then the one for Prisma, made anew on each call.
 */
const libraries: Record<LanguageId, readonly Knowledge[]> = {
  javascript: [
    argumentLibrary,
    resultLibrary,
    scriptLibrary,
    containerLibrary,
    settingsLibrary,
    sessionLibrary,
    forgeryLibrary,
    fileLibrary,
    loaderLibrary,
    checkerLibrary,
    requestChecks,
    requestSchemas,
    classTransformer,
    scriptStores,
    sqlDrivers,
    mongoose,
    typeorm,
    sequelize,
    keyLibrary,
    drizzleLibrary,
  ],
  python: [
    pythonLibrary,
    pythonFields,
    pythonMarshmallow,
    pythonQueries,
    pythonPydantic,
    pythonBodies,
    pythonRequests,
    pythonSchemas,
    pythonSpectacular,
    pythonSqlalchemy,
    pythonStandard,
    pythonTexts,
    pythonFiles,
    pythonEntryPoints,
  ],
  go: [goLibrary, goSettings, goSessions],
  java: [javaLibrary],
  csharp: [csharpStandard, csharpLibrary, csharpValidation],
  rust: [rustLibrary, rustSettings],
  php: [phpLibrary, fractalLibrary],
}

/** What programs use beside their framework. */
export const librariesFor = (language: LanguageId, program: Program): Knowledge[] => [
  ...libraries[language],
  ...(language === 'javascript' ? [prismaLibrary(program)] : []),
]
