import { onScopeDispose, shallowRef, toValue, watch, type MaybeRefOrGetter } from 'vue'

/** An address under which the page can show or save a file that it made; released with the file. */
export function useBlobUrl(final_image_blob: MaybeRefOrGetter<Blob | null | undefined>) {
  const final_image_blob_url = shallowRef<string>()

  function revokeFinalImageBlobUrl() {
    if (final_image_blob_url.value) URL.revokeObjectURL(final_image_blob_url.value)
    final_image_blob_url.value = undefined
  }

  watch(
    () => toValue(final_image_blob),
    (blob) => {
      revokeFinalImageBlobUrl()
      if (blob) final_image_blob_url.value = URL.createObjectURL(blob)
    },
    { immediate: true },
  )
  onScopeDispose(revokeFinalImageBlobUrl)

  return { final_image_blob_url, revokeFinalImageBlobUrl }
}
