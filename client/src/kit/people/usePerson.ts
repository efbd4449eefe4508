import { computed, toValue, type MaybeRefOrGetter } from 'vue'
import type { ContentPath } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { authorIsInstance, connected_as } from '@/core/rights.ts'

/** What marks an account wherever it shows. */
export function usePerson(path: MaybeRefOrGetter<ContentPath | undefined>) {
  const is_self = computed(() => !!connected_as.value && connected_as.value.$path === toValue(path))
  const is_admin = computed(() => authorIsInstance({ field: '$admins', folder_path: toValue(path) }))
  const is_connected_elsewhere = computed(
    () => !is_self.value && api.other_devices_connected.some(({ meta }) => meta.token_path === toValue(path)),
  )
  return { is_self, is_admin, is_connected_elsewhere }
}
