import tls from 'node:tls'
import { expect, onTestFinished, test } from 'vitest'
import { systemCertificates } from './system-certificates'

test('a system that does not tell whom it trusts keeps nobody from the network', async () => {
  const system = tls as { getCACertificates?: unknown }
  const { getCACertificates } = system
  onTestFinished(() => {
    system.getCACertificates = getCACertificates
  })
  system.getCACertificates = () => {
    throw new Error('The store is locked.')
  }
  expect(await systemCertificates()).toEqual([])
})
