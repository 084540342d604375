/*
 * Ties each framework id to the object that reads its operations, and tells which ids apply to a
 * single source file. The table is a record over the whole id type, so an id without an entry
 * doesn't compile. The search walks the list of ids rather than the table: its result keeps the
 * order of that list, and may hold several ids or none.
 */
import { type FrameworkId, frameworkIds, serverFrameworks } from '../../codescan/model/frameworks'
import { languageOf } from '../languages/languages'
import { aspnet } from './csharp/aspnet'
import { fastendpoints } from './csharp/fastendpoints'
import type { Framework } from './framework'
import { chi } from './go/chi'
import { echo } from './go/echo'
import { fiber } from './go/fiber'
import { gin } from './go/gin'
import { gorillamux } from './go/gorillamux'
import { huma } from './go/huma'
import { iris } from './go/iris'
import { nethttp } from './go/nethttp'
import { jaxrs } from './java/jaxrs'
import { micronaut } from './java/micronaut'
import { spring } from './java/spring'
import { effect } from './javascript/effect'
import { elysia } from './javascript/elysia'
import { express } from './javascript/express'
import { fastify } from './javascript/fastify'
import { hono } from './javascript/hono'
import { koa } from './javascript/koa'
import { nest } from './javascript/nest'
import { nextjs } from './javascript/nextjs'
import { nuxt } from './javascript/nuxt'
import { remix } from './javascript/remix'
import { sveltekit } from './javascript/sveltekit'
import { laravel } from './php/laravel'
import { nextcloud } from './php/nextcloud'
import { slim } from './php/slim'
import { symfony } from './php/symfony'
import { aiohttp } from './python/aiohttp'
import { djangoRest } from './python/django'
import { fastapi } from './python/fastapi'
import { flask } from './python/flask'
import { starlette } from './python/starlette'
import { actix } from './rust/actix'
import { axum } from './rust/axum'
import { rocket } from './rust/rocket'

/** What reads each of them. */
export const frameworks: Record<FrameworkId, Framework> = {
  express,
  fastify,
  nest,
  hono,
  koa,
  nextjs,
  nuxt,
  sveltekit,
  remix,
  elysia,
  effect,
  fastapi,
  flask,
  djangorestframework: djangoRest,
  starlette,
  aiohttp,
  gin,
  chi,
  nethttp,
  gorillamux,
  echo,
  fiber,
  iris,
  huma,
  spring,
  jaxrs,
  micronaut,
  aspnet,
  fastendpoints,
  axum,
  actix,
  rocket,
  laravel,
  symfony,
  slim,
  nextcloud,
}

/** Those that a file uses. */
export function frameworksIn(path: string, text: string): FrameworkId[] {
  // Undefined where the path belongs to no known language; no framework that names a language
  // matches then.
  const language = languageOf(path)?.id
  return frameworkIds.filter((id) => {
    // The type demands at least one of the two patterns; an absent one counts as no match.
    const { uses, places } = frameworks[id]
    // The language has to agree first, so a Python file that merely quotes an Express import isn't
    // taken for Express. These patterns are shared by all calls: with a `g` or `y` flag, `test`
    // would start where the last match ended and could miss a file.
    return serverFrameworks[id].language === language && (uses?.test(text) || places?.test(path))
  })
}
