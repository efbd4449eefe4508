import { createPrivateKey, X509Certificate } from 'node:crypto'
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import path from 'node:path'
import { createSecureContext } from 'node:tls'
import { dev } from '../log/dev-log.ts'
import { stamp } from '../log/journal.ts'
import { runtime, type Settings } from '../runtime.ts'
import { getLocalIPs } from '../local-ips.ts'
import { discard, rename } from '../store/disk/patience.ts'

const day = 86_400_000
/** Some browsers refuse certificates that are valid for longer. */
const lifetime = 820 * day

type TLSSettings = Pick<Settings, 'privateKeyPath' | 'certificatePath' | 'passphrase' | 'host'>

const ownFiles = (folder: string) => ({
  key: path.join(folder, 'ssl', 'selfsigned.key'),
  cert: path.join(folder, 'ssl', 'selfsigned.crt'),
})

/** Reads the key and the certificate; without them there is no server, so a failure ends the process. */
export function loadHttpsOptions(settings: TLSSettings, folder: string) {
  const own = ownFiles(folder)
  const key = settings.privateKeyPath || own.key
  const cert = settings.certificatePath || own.cert
  try {
    if (!existsSync(key)) throw new Error(`SSL key file not found: ${key}`)
    if (!existsSync(cert)) throw new Error(`SSL certificate file not found: ${cert}`)
    const passphrase = String(settings.passphrase || '')
    const options = { key: readFileSync(key), cert: readFileSync(cert), passphrase }
    // a wrong passphrase, or the key of another certificate, would show only after everything else
    createSecureContext(options)
    return options
  } catch (error) {
    console.error(`\n❌ SSL certificate error:\n   ${(error as Error).message}\n`)
    console.error(
      '   Check privateKeyPath, certificatePath and passphrase in settings.json. Leave them empty to let tresk make its own.',
    )
    process.exit(1)
  }
}

/** To be called before a window opens that is to trust the certificate. */
export async function prepareCertificate() {
  const { settings, appRoot } = runtime
  if (settings.protocol !== 'https') return
  const folder = path.join(appRoot, 'server')
  await makeOwnCertificate(settings, folder)
  runtime.tls = loadHttpsOptions(settings, folder)
}

/** Makes this installation's own key and certificate when it needs them and has none that is still valid. */
export async function makeOwnCertificate(settings: TLSSettings, folder: string) {
  if (settings.privateKeyPath && settings.certificatePath) return
  const own = ownFiles(folder)
  if (isValid(own)) return
  try {
    const { generate } = await import('selfsigned')
    const names = new Set(['localhost', hostname(), `${hostname()}.local`, settings.host])
    const { private: key, cert } = await generate([{ name: 'commonName', value: 'tresk' }], {
      keyType: 'ec',
      algorithm: 'sha256',
      notAfterDate: new Date(Date.now() + lifetime),
      extensions: [
        { name: 'basicConstraints', cA: false },
        { name: 'extKeyUsage', serverAuth: true },
        {
          name: 'subjectAltName',
          altNames: [
            ...[...names].map((value) => ({ type: 2 as const, value })),
            ...['127.0.0.1', ...getLocalIPs()].map((ip) => ({ type: 7 as const, ip })),
          ],
        },
      ],
    })
    await placeFolder(path.dirname(own.key), (fresh) => {
      writeFileSync(path.join(fresh, path.basename(own.key)), key, { mode: 0o600 })
      writeFileSync(path.join(fresh, path.basename(own.cert)), cert)
    })
    dev.log(`Made a key and a certificate for this installation in ${path.dirname(own.key)}`)
  } catch (error) {
    dev.error('Could not make a certificate for this installation:', error)
  }
}

/** Fills a folder aside and puts it into place at once: servers that start together must not mix their files. */
async function placeFolder(folder: string, fill: (fresh: string) => void) {
  const fresh = mkdtempSync(`${folder}-`)
  fill(fresh)
  if (existsSync(folder)) await rename(folder, `${folder}-until-${stamp(new Date())}`)
  try {
    await rename(fresh, folder)
  } catch (error) {
    await discard(fresh)
    if (!existsSync(folder)) throw error
  }
}

function isValid({ key, cert }: { key: string; cert: string }): boolean {
  try {
    const certificate = new X509Certificate(readFileSync(cert))
    const isOurs = certificate.checkPrivateKey(createPrivateKey(readFileSync(key)))
    return isOurs && certificate.validToDate.getTime() > Date.now() + 30 * day
  } catch {
    // missing, or left empty by a power cut
    return false
  }
}
