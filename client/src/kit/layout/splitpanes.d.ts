/** The library comes without types. */
declare module 'splitpanes' {
  import type { DefineComponent } from 'vue'

  interface Resized {
    /** Absent when the panes changed by themselves. */
    event?: Event
    panes: { min: number; max: number; size: number }[]
  }

  export const Splitpanes: DefineComponent<{
    horizontal?: boolean
    maximizePanes?: boolean
    onResized?: (change: Resized) => void
  }>
  export const Pane: DefineComponent<{ size?: number; minSize?: number; maxSize?: number }>
}
