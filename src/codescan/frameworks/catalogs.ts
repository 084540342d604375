/*
 * Joins the languages and frameworks a scan knows with the sign and brand colour a chip draws for
 * them. The ids, labels and project names of the frameworks come from `../model/frameworks`; here
 * only their looks are added, either an svg wrapped by `brandMark` or a component from
 * `own-marks`. Both catalogs are built once, when the module loads, and the framework catalog
 * follows the order of `frameworkIds`. The label lookup for reports goes through that catalog too
 * and falls back to the id's own text.
 */
import {
  type FrameworkId,
  frameworkIds,
  type frameworksByLanguage,
  serverFrameworks,
} from '../model/frameworks'
import { brandMark } from './brand-mark'
import actix from './marks/actix.svg'
import aiohttp from './marks/aiohttp.svg'
import django from './marks/django.svg'
import dotnet from './marks/dotnet.svg'
import effect from './marks/effect.svg'
import express from './marks/express.svg'
import fastapi from './marks/fastapi.svg'
import fastify from './marks/fastify.svg'
import flask from './marks/flask.svg'
import gin from './marks/gin.svg'
import go from './marks/go.svg'
import hono from './marks/hono.svg'
import javascript from './marks/javascript.svg'
import koa from './marks/koa.svg'
import laravel from './marks/laravel.svg'
import nestjs from './marks/nestjs.svg'
import nextcloud from './marks/nextcloud.svg'
import nextjs from './marks/nextdotjs.svg'
import nuxt from './marks/nuxt.svg'
import java from './marks/openjdk.svg'
import php from './marks/php.svg'
import python from './marks/python.svg'
import remix from './marks/remix.svg'
import rocket from './marks/rocket.svg'
import rust from './marks/rust.svg'
import spring from './marks/spring.svg'
import svelte from './marks/svelte.svg'
import symfony from './marks/symfony.svg'
import typescript from './marks/typescript.svg'
import {
  AxumMark,
  ChiMark,
  CSharpMark,
  EchoMark,
  ElysiaMark,
  FastEndpointsMark,
  FiberMark,
  GorillaMark,
  JaxRsMark,
  MicronautMark,
  NetHttpMark,
  SlimMark,
  StarletteMark,
} from './own-marks'
import type { ServerMark } from './server-framework-chip'

/**
 * Taken from the keys of the model's table, so a language that leaves the table makes its entry
 * below fail to compile.
 */
export type ServerLanguage = keyof typeof frameworksByLanguage

/**
 * Entries stand in the order written. The type refuses an unknown id but does not ask for every
 * language, so one added to the model needs its entry here by hand.
 */
export const ServerLanguageCatalog: (ServerMark & { id: ServerLanguage })[] = [
  { id: 'typescript', label: 'TypeScript', Icon: brandMark(typescript), color: '#3178c6' },
  { id: 'javascript', label: 'JavaScript', Icon: brandMark(javascript), color: '#f7df1e' },
  { id: 'python', label: 'Python', Icon: brandMark(python), color: '#3776ab' },
  { id: 'go', label: 'Go', Icon: brandMark(go), color: '#00add8' },
  { id: 'java', label: 'Java', Icon: brandMark(java), color: '#e76f00' },
  { id: 'csharp', label: 'C#', Icon: CSharpMark, color: '#9b4f96' },
  { id: 'rust', label: 'Rust', Icon: brandMark(rust), color: '#dea584' },
  { id: 'php', label: 'PHP', Icon: brandMark(php), color: '#777bb4' },
]

/**
 * `Record` over `FrameworkId` makes an id without a sign a compile error, which keeps the spread
 * in the catalog below complete. `iris` and `huma` both draw the Go sign and differ by colour
 * alone; `chi` sets `multicolor` because its mark brings its own two greens.
 */
const signs: Record<FrameworkId, Omit<ServerMark, 'id' | 'label'>> = {
  express: { Icon: brandMark(express), color: '#0a0a0a' },
  fastify: { Icon: brandMark(fastify), color: '#000000' },
  nest: { Icon: brandMark(nestjs), color: '#e0234e' },
  hono: { Icon: brandMark(hono), color: '#e36002' },
  koa: { Icon: brandMark(koa), color: '#33333d' },
  nextjs: { Icon: brandMark(nextjs), color: '#000000' },
  nuxt: { Icon: brandMark(nuxt), color: '#00a155' },
  sveltekit: { Icon: brandMark(svelte), color: '#ff3e00' },
  remix: { Icon: brandMark(remix), color: '#121212' },
  elysia: { Icon: ElysiaMark, color: '#7c5cff' },
  effect: { Icon: brandMark(effect), color: '#000000' },
  fastapi: { Icon: brandMark(fastapi), color: '#009688' },
  flask: { Icon: brandMark(flask), color: '#3babc3' },
  djangorestframework: { Icon: brandMark(django), color: '#0c4b33' },
  starlette: { Icon: StarletteMark, color: '#2e6db4' },
  aiohttp: { Icon: brandMark(aiohttp), color: '#2c5bb4' },
  gin: { Icon: brandMark(gin), color: '#008ecf' },
  chi: { Icon: ChiMark, color: '#3fa45b', multicolor: true },
  nethttp: { Icon: NetHttpMark, color: '#00add8' },
  gorillamux: { Icon: GorillaMark, color: '#7a5230' },
  echo: { Icon: EchoMark, color: '#00afd1' },
  fiber: { Icon: FiberMark, color: '#1f87c9' },
  iris: { Icon: brandMark(go), color: '#4a3f8f' },
  huma: { Icon: brandMark(go), color: '#b0417a' },
  spring: { Icon: brandMark(spring), color: '#6db33f' },
  jaxrs: { Icon: JaxRsMark, color: '#e76f00' },
  micronaut: { Icon: MicronautMark, color: '#36454f' },
  aspnet: { Icon: brandMark(dotnet), color: '#512bd4' },
  fastendpoints: { Icon: FastEndpointsMark, color: '#2f80ed' },
  axum: { Icon: AxumMark, color: '#ce422b' },
  actix: { Icon: brandMark(actix), color: '#000000' },
  rocket: { Icon: brandMark(rocket), color: '#d33847' },
  laravel: { Icon: brandMark(laravel), color: '#ff2d20' },
  symfony: { Icon: brandMark(symfony), color: '#000000' },
  slim: { Icon: SlimMark, color: '#74a045' },
  nextcloud: { Icon: brandMark(nextcloud), color: '#0082c9' },
}

/** All that the scan understands. */
export const ServerFrameworkCatalog: (ServerMark & { id: FrameworkId })[] = frameworkIds.map((id) => ({
  id,
  label: serverFrameworks[id].label,
  ...signs[id],
}))

/** As projects call what they use. */
export function reportFrameworkLabel(id: string): string {
  // The id is a plain string, perhaps one the model does not list; a hit gives back an id typed as
  // `FrameworkId`, which the table can be indexed with.
  const known = ServerFrameworkCatalog.find((one) => one.id === id)
  // An unknown id only gets a capital first letter: `myserver` becomes `Myserver`, and an empty
  // one stays empty.
  if (!known) return id.charAt(0).toUpperCase() + id.slice(1)
  // The `project` name is optional; where there is one, it wins over the label.
  const about = serverFrameworks[known.id]
  return 'project' in about ? about.project : about.label
}
