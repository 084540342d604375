import { elysia } from './elysia'
import { express } from './express'
import { fastify } from './fastify'
import type { Framework } from './framework'
import { hono } from './hono'
import { koa } from './koa'
import { nest } from './nest'
import { nextjs } from './nextjs'

/** All that the scan reads. A new framework is a file and a line here. */
export const frameworks: readonly Framework[] = [express, fastify, nest, hono, koa, nextjs, elysia]
