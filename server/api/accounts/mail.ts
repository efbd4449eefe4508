/*
 * Sends one mail through the SMTP account in the settings, which are read anew at each call.
 * Callers can ask beforehand whether mail is possible, as password recovery does before it creates
 * a token.
 */
import { createTransport } from 'nodemailer'
import { CodedError } from '#common/errors.ts'
import { dev } from '../../log/dev-log.ts'
import { runtime } from '../../runtime.ts'

interface Mail {
  to: string
  subject: string
  text?: string
  html?: string
}

/** Mail needs an account to send from, and the address that its links lead to. */
export function canSendMail(): boolean {
  const { mailer, url } = runtime.settings
  if (mailer?.host && url) return true
  dev.log('Mailer settings are not defined, make sure to set them in settings.json (mailer + url fields)')
  return false
}

export async function sendMail({ to, subject, text = '', html = '' }: Mail) {
  const { host, port, secure, auth, from } = runtime.settings.mailer ?? {}
  if (!host) throw new CodedError('mailer_settings_not_defined', 'Mailer settings are not defined')
  if (dev.isDebug()) {
    const messageId = 'mocked-message-id'
    dev.log('Mocked email sent:', messageId)
    // In debug mode nothing is sent, but the result has the same shape, so callers can still read
    // the recipient.
    return { messageId, envelope: { to: [to] } }
  }
  const transport = createTransport({
    host,
    port: port || undefined,
    secure,
    auth: auth?.user ? auth : undefined,
  })
  const sent = await transport.sendMail({ from, to, subject, text, html })
  dev.log('Mail sent:', sent.messageId)
  // Wrapping and flattening gives a list whether the envelope holds one recipient or several.
  return { messageId: sent.messageId, envelope: { to: [sent.envelope.to].flat() } }
}
