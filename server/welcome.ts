import { randomInt } from 'node:crypto'
import { existsSync } from 'node:fs'
import { codeOf } from '#common/errors.ts'
import { dev } from './log/dev-log.ts'
import { first_account, runtime } from './runtime.ts'
import { readFolderMeta, updateFolder } from './store/folder.ts'
import { getLocalIPs } from './local-ips.ts'

/** Tells whoever started the server where everything is, and at the first start how to log in. */
export async function welcome() {
  const { appInfos, settings, pathToUserContent, settings_file, content_is_new } = runtime
  if (content_is_new) console.log(`\n  ${newPlace()}`)
  const password = await giveAdminPassword()
  const others = getLocalIPs().map((ip) => `${settings.protocol}://${ip}:${appInfos.port}`)
  const lines = [
    ['Open', appInfos.homeURL],
    ['From other devices', others.join('  ')],
    ['Everything is kept in', pathToUserContent],
    [
      'Settings',
      existsSync(settings_file) ? settings_file : `${settings_file} (settings.example.json shows how)`,
    ],
    ['To stop', 'Ctrl+C'],
  ].filter(([, value]) => value)
  console.log(`\n  tresk is ready.\n`)
  for (const [name, value] of lines) console.log(`  ${name!.padEnd(22)} ${value}`)
  if (password) {
    dev.hideRequests(true) // or they would push the password out of the terminal before it is written down
    console.log(`\n  Log in as "admin" with the password   ${password}`)
    console.log('  Write it down: it is shown only now. You can change it on the page of the account.')
  }
  if (settings.protocol === 'https' && !settings.certificatePath) {
    console.log('\n  Browsers warn once about the certificate, which this installation made itself: go on.')
  }
  const firewall = firewalls[process.platform]
  if (firewall)
    console.log(
      `\n  Asked whether Node.js may use the network? Allow it, or tablets won't find tresk. To undo a "no": ${firewall}`,
    )
  console.log()
}

/** Whoever expected last year's projects there learns at once that they lie elsewhere. */
const newPlace = () => `There was nothing at ${runtime.pathToUserContent}, so a new place was made.`

const firewalls: Partial<Record<NodeJS.Platform, string>> = {
  win32: 'Windows Security > Firewall & network protection > Allow an app through firewall',
  darwin: 'System Settings > Network > Firewall > Options',
}

/** An administrator's account without a password gets one, or nobody could log in. Answers with a drawn one. */
async function giveAdminPassword(): Promise<string | undefined> {
  const stored = await readFolderMeta(first_account).catch((error) => {
    if (codeOf(error) !== 'ENOENT') console.error(`\n  Nobody can log in as "admin". ${error.message}`)
    return undefined
  })
  if (!stored || stored.$password) return
  const chosen = runtime.settings.default_admin_password
  // whoever writes the settings may leave out the quotes around `1234`
  const $password = chosen ? String(chosen) : readablePassword()
  // nobody who has a window looks at a console; whoever closes it unread gets another password at the next start
  if (!chosen && runtime.shell && !(await runtime.shell.showBox(firstLogin($password)))) return
  await updateFolder({ path_to_folder: first_account, data: { $password } })
  return chosen ? undefined : $password
}

const firstLogin = ($password: string) => ({
  title: 'Welcome to tresk!',
  text: `${runtime.content_is_new ? `${newPlace()} ` : ''}Log in as "admin" with the password\n\n${$password}\n\nWrite it down: it is shown only now. You can change it on the page of the account.`,
  button: 'I wrote it down',
})

/** Four words that nobody knows, easy to read out and to type: about 49 bits. */
function readablePassword(): string {
  const draw = (letters: string) => letters[randomInt(letters.length)]!
  const syllable = () => draw('bdfgklmnprstvz') + draw('aeiou')
  return Array.from({ length: 4 }, () => syllable() + syllable()).join('-')
}
