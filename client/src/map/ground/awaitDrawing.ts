import type OlMap from 'ol/Map.js'
import { onScopeDispose, watch, type Ref } from 'vue'
import { awaited } from '@/core/page/publication-ready.ts'
import type { Ground } from './ground.ts'

const PATIENCE_MS = 5000

/** Keeps captures waiting until the map is drawn, but not for ever: tiles come from far away. */
export function awaitDrawing(map: OlMap, ground: Ref<Ground | undefined>, is_loading: Ref<boolean>) {
  let tell = () => {}
  awaited(new Promise<void>((resolve) => (tell = resolve)))
  watch(
    is_loading,
    (loading) => {
      if (loading) return
      if (!ground.value) return tell()
      map.once('rendercomplete', tell)
      setTimeout(tell, PATIENCE_MS)
    },
    { immediate: true },
  )
  onScopeDispose(tell)
}
