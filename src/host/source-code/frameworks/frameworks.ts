import type { FrameworkId } from '../../../codescan/model/frameworks'
import { actix } from './actix'
import { aiohttp } from './aiohttp'
import { aspnet } from './aspnet'
import { axum } from './axum'
import { chi } from './chi'
import { djangoRest } from './django'
import { echo } from './echo'
import { effect } from './effect'
import { elysia } from './elysia'
import { express } from './express'
import { fastapi } from './fastapi'
import { fastendpoints } from './fastendpoints'
import { fastify } from './fastify'
import { fiber } from './fiber'
import { flask } from './flask'
import type { Framework } from './framework'
import { gin } from './gin'
import { gorillamux } from './gorillamux'
import { hono } from './hono'
import { huma } from './huma'
import { iris } from './iris'
import { jaxrs } from './jaxrs'
import { koa } from './koa'
import { laravel } from './laravel'
import { micronaut } from './micronaut'
import { nest } from './nest'
import { nethttp } from './nethttp'
import { nextcloud } from './nextcloud'
import { nextjs } from './nextjs'
import { nuxt } from './nuxt'
import { remix } from './remix'
import { rocket } from './rocket'
import { slim } from './slim'
import { spring } from './spring'
import { starlette } from './starlette'
import { sveltekit } from './sveltekit'
import { symfony } from './symfony'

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
