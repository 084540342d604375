import actix from 'simple-icons/icons/actix.svg'
import django from 'simple-icons/icons/django.svg'
import dotnet from 'simple-icons/icons/dotnet.svg'
import express from 'simple-icons/icons/express.svg'
import fastapi from 'simple-icons/icons/fastapi.svg'
import fastify from 'simple-icons/icons/fastify.svg'
import flask from 'simple-icons/icons/flask.svg'
import gin from 'simple-icons/icons/gin.svg'
import go from 'simple-icons/icons/go.svg'
import hono from 'simple-icons/icons/hono.svg'
import javascript from 'simple-icons/icons/javascript.svg'
import koa from 'simple-icons/icons/koa.svg'
import laravel from 'simple-icons/icons/laravel.svg'
import nestjs from 'simple-icons/icons/nestjs.svg'
import nextjs from 'simple-icons/icons/nextdotjs.svg'
import java from 'simple-icons/icons/openjdk.svg'
import php from 'simple-icons/icons/php.svg'
import python from 'simple-icons/icons/python.svg'
import rocket from 'simple-icons/icons/rocket.svg'
import rust from 'simple-icons/icons/rust.svg'
import spring from 'simple-icons/icons/spring.svg'
import symfony from 'simple-icons/icons/symfony.svg'
import typescript from 'simple-icons/icons/typescript.svg'
import type { frameworksByLanguage } from '../model/frameworks-by-language'
import { brandMark } from './brand-mark'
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

export type ServerLanguage = keyof typeof frameworksByLanguage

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

/** All that the scan understands. */
export const ServerFrameworkCatalog: ServerMark[] = [
  { id: 'express', label: 'Express', Icon: brandMark(express), color: '#0a0a0a' },
  { id: 'fastify', label: 'Fastify', Icon: brandMark(fastify), color: '#000000' },
  { id: 'nest', label: 'NestJS', Icon: brandMark(nestjs), color: '#e0234e' },
  { id: 'hono', label: 'Hono', Icon: brandMark(hono), color: '#e36002' },
  { id: 'koa', label: 'Koa', Icon: brandMark(koa), color: '#33333d' },
  { id: 'nextjs', label: 'Next.js', Icon: brandMark(nextjs), color: '#000000' },
  { id: 'elysia', label: 'Elysia', Icon: ElysiaMark, color: '#7c5cff' },
  { id: 'fastapi', label: 'FastAPI', Icon: brandMark(fastapi), color: '#009688' },
  { id: 'flask', label: 'Flask', Icon: brandMark(flask), color: '#3babc3' },
  { id: 'djangorestframework', label: 'Django REST', Icon: brandMark(django), color: '#0c4b33' },
  { id: 'starlette', label: 'Starlette', Icon: StarletteMark, color: '#2e6db4' },
  { id: 'gin', label: 'Gin', Icon: brandMark(gin), color: '#008ecf' },
  { id: 'chi', label: 'Chi', Icon: ChiMark, color: '#3fa45b', multicolor: true },
  { id: 'nethttp', label: 'net/http', Icon: NetHttpMark, color: '#00add8' },
  { id: 'gorillamux', label: 'Gorilla mux', Icon: GorillaMark, color: '#7a5230' },
  { id: 'echo', label: 'Echo', Icon: EchoMark, color: '#00afd1' },
  { id: 'fiber', label: 'Fiber', Icon: FiberMark, color: '#1f87c9' },
  { id: 'spring', label: 'Spring', Icon: brandMark(spring), color: '#6db33f' },
  { id: 'jaxrs', label: 'JAX-RS', Icon: JaxRsMark, color: '#e76f00' },
  { id: 'micronaut', label: 'Micronaut', Icon: MicronautMark, color: '#36454f' },
  { id: 'aspnet', label: 'ASP.NET', Icon: brandMark(dotnet), color: '#512bd4' },
  { id: 'fastendpoints', label: 'FastEndpoints', Icon: FastEndpointsMark, color: '#2f80ed' },
  { id: 'axum', label: 'Axum', Icon: AxumMark, color: '#ce422b' },
  { id: 'actix', label: 'Actix-Web', Icon: brandMark(actix), color: '#000000' },
  { id: 'rocket', label: 'Rocket', Icon: brandMark(rocket), color: '#d33847' },
  { id: 'laravel', label: 'Laravel', Icon: brandMark(laravel), color: '#ff2d20' },
  { id: 'symfony', label: 'Symfony', Icon: brandMark(symfony), color: '#000000' },
  { id: 'slim', label: 'Slim', Icon: SlimMark, color: '#74a045' },
]

/** As projects call what they use. */
const reportLabels: Record<string, string> = {
  express: 'Express',
  fastify: 'Fastify',
  nest: 'NestJS',
  fastapi: 'FastAPI',
  flask: 'Flask',
  gin: 'Gin',
  chi: 'Chi',
  spring: 'Spring Boot',
  aspnet: 'ASP.NET Core',
  axum: 'Axum',
  laravel: 'Laravel',
}

export const reportFrameworkLabel = (id: string): string =>
  Object.hasOwn(reportLabels, id) ? reportLabels[id]! : id.charAt(0).toUpperCase() + id.slice(1)
