import { t, type MessageKey } from '@/core/i18n/index.ts'

const reasons: Record<string, MessageKey> = {
  NotAllowedError: 'permission_denied',
  NotFoundError: 'no_media_devices',
  NotReadableError: 'device_in_use',
}

/** Why a camera or microphone can't be had, in words. */
export function reasonOf(error: unknown): string {
  const { name = 'Error', message = String(error) } = (error ?? {}) as Partial<Error>
  return reasons[name] ? t(reasons[name]) : `${name}: ${message}`
}

/** Our texts break lines as markup does; notices are plain text. */
export const withLineBreaks = (text: string) => text.replaceAll('<br>', '\n')

/** Browsers give no camera to pages that came without encryption, except from the device itself. */
export function whatIsMissing(): MessageKey | undefined {
  const media_devices: MediaDevices | undefined = navigator.mediaDevices
  if (media_devices) return undefined
  return window.isSecureContext ? 'browser_not_supported' : 'capture_needs_https'
}
