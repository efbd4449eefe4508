/*
 * Makes a key and a certificate in a temporary folder, loads them, and compares them with what a
 * second call leaves there.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createSecureContext } from 'node:tls'
import { expect, test, vi } from 'vitest'
import { loadHttpsOptions, makeOwnCertificate } from './load-ssl.ts'

const settings = { privateKeyPath: '', certificatePath: '', passphrase: '', host: 'localhost' }

test('a certificate that a power cut left empty is made again, a good one stays', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'tresk-test-'))
  vi.spyOn(console, 'log').mockImplementation(() => {})
  try {
    await mkdir(path.join(folder, 'ssl'))
    for (const file of ['selfsigned.key', 'selfsigned.crt'])
      await writeFile(path.join(folder, 'ssl', file), '')
    // The ssl folder exists already, so placeFolder has to move it aside before the fresh one can
    // take its name.
    await makeOwnCertificate(settings, folder)
    const made = loadHttpsOptions(settings, folder)
    expect(() => createSecureContext(made)).not.toThrow()

    // A new key would differ in its bytes, so equal files show that this call made none.
    await makeOwnCertificate(settings, folder)
    expect(loadHttpsOptions(settings, folder)).toEqual(made)
  } finally {
    vi.restoreAllMocks()
    await rm(folder, { recursive: true })
  }
})
