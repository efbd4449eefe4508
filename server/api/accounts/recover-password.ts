import { LRUCache } from 'lru-cache'
import { CodedError } from '#common/errors.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { allowance } from '../../rights/allowance.ts'
import { Refusal } from '../../rights/refusal.ts'
import { checkTokenValidity, createAndStoreToken, endLogins } from '../../rights/tokens.ts'
import { runtime } from '../../runtime.ts'
import { updateFolder } from '../../store/folder.ts'
import { readFolderMeta } from '../../store/folders/read.ts'
import { hashPassword } from '../../store/records/passwords.ts'
import { canSendMail, sendMail } from './mail.ts'

const minutes = 60

/** Of the last five minutes. A link ends with the password that it was to replace. */
const sent = new LRUCache<string, ReturnType<typeof sendLink>>({ max: 10_000, ttl: 5 * 60_000 })

/**
 * Mails to anybody, by way of accounts with their address, would soon have the school's mail taken for spam. After the
 * holidays, a whole school asks from one address.
 */
const mails = allowance({ free: 100, pause: 60_000 })

/** Sends a link with which the account gets a new password. Whoever asks again at once has it in the mail already. */
export async function recoverPassword({
  path_to_folder,
  from,
}: {
  path_to_folder: ContentPath
  /** The household that asks. */
  from: string
}) {
  const { email, $password } = await readFolderMeta(path_to_folder)
  const link = JSON.stringify([path_to_folder, email, $password])
  const last = sent.get(link)
  if (last) return last
  if (!mails.take(from)) throw new Refusal(429, 'too_many_mails')
  const answer = sendLink(path_to_folder, email, String($password))
  sent.set(link, answer)
  answer.catch(() => sent.delete(link))
  return answer
}

/** A list of them would carry the school's mail to strangers. */
const one_address = /^[^\s,;:<>()[\]"\\@]+@[^\s,;:<>()[\]"\\@]+$/

async function sendLink(path_to_folder: ContentPath, email: unknown, password: string) {
  if (typeof email !== 'string' || !one_address.test(email))
    throw new CodedError('no_email_for_folder', "Folder doesn't have email")
  if (!canSendMail()) throw new CodedError('mailer_settings_not_defined', 'Mailer settings are not defined')

  const token = createAndStoreToken({
    path_to_folder,
    purpose: 'password_reset',
    expires_in_minutes: minutes,
    password,
  })
  const { url = '' } = runtime.settings
  const link = `${url}/reset-password?token=${token}&path=${encodeURIComponent(path_to_folder)}`
  const { envelope } = await sendMail({
    to: email,
    subject: 'Reset your password / Réinitialisation de votre mot de passe',
    text: asText(url, link),
    html: asHTML(url, link),
  })
  const recovery_email_sent_to = String(envelope.to[0]).replace(/@.*$/, '@***.***')
  return { status: 'recovery_mail_sent', recovery_email_sent_to }
}

/** Sets the new password and answers with the fields that changed. */
export async function resetPassword({
  path_to_folder,
  token,
  new_password,
}: {
  path_to_folder: ContentPath
  token: unknown
  new_password: unknown
}): Promise<Fields> {
  if (typeof token !== 'string' || typeof new_password !== 'string' || !token || !new_password)
    throw new CodedError('missing_required_fields', 'Token and new password are required')
  const admit = async () =>
    checkTokenValidity({ token, token_path: path_to_folder, purpose: 'password_reset' })
  await admit()
  return updateFolder({
    path_to_folder,
    // nobody sends a record back here: whatever they typed is their password
    admin_meta: { $password: await hashPassword({ password: new_password }) },
    admit,
    settle: () => endLogins(path_to_folder),
  })
}

const asText = (url: string, link: string) => `Hello,

You have requested to reset your password for your account on ${url}.

Please open the following link to set a new password:
${link}

This link will expire in 1 hour.

If you did not request this password reset, you can safely ignore this email.

Best regards,
The tresk Team

---

Bonjour,

Vous avez demandé la réinitialisation de votre mot de passe pour votre compte sur ${url}.

Veuillez ouvrir le lien suivant dans votre navigateur pour définir un nouveau mot de passe :
${link}

Ce lien expirera dans 1 heure.

Si vous n'avez pas demandé cette réinitialisation de mot de passe, vous pouvez ignorer cet e-mail en toute sécurité.

Cordialement,
L'équipe tresk
`

function asHTML(url: string, link: string) {
  const address = link.replaceAll('&', '&amp;').replaceAll('"', '&quot;')
  return asText(url, link)
    .replace('Please open the following link', 'Please click on the following link')
    .replace('Veuillez ouvrir le lien suivant dans votre navigateur', 'Veuillez cliquer sur le lien suivant')
    .trim()
    .split('\n\n')
    .map((paragraph) =>
      paragraph === '---'
        ? '<hr>'
        : `<p>${paragraph.replace(link, `<a href="${address}">${address}</a>`).replace('\n', '<br>')}</p>`,
    )
    .join('\n')
}
