import type { Position } from '#common/places.ts'
import { t } from '@/core/i18n/index.ts'
import { toast } from '@/core/telling/toasts.ts'

/** Asks the device where it is, and says how that goes. */
export function findOwnPosition(found: (position: Position) => void) {
  toast.log(t('looking_for_gps_coordinates'))
  const fail = ({ code, message }: Pick<GeolocationPositionError, 'code' | 'message'>) =>
    toast.error(`${t('location_failed')}\n(${code}): ${message}`)
  // Browsers tell it only to pages with a secure connection.
  if (!navigator.geolocation) return fail({ code: 2, message: '' })
  navigator.geolocation.getCurrentPosition(
    ({ coords: { longitude, latitude } }) => {
      toast.success(t('gps_coordinates_found'))
      found({ longitude, latitude })
    },
    fail,
    { enableHighAccuracy: true, timeout: 5000, maximumAge: 0 },
  )
}
