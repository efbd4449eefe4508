import { defineAsyncComponent, type Component } from 'vue'
import { awaited } from '@/core/page/publication-ready.ts'
import LoaderSpinner from './LoaderSpinner.vue'
import LoadFailed from './LoadFailed.vue'

/** A part of a screen that loads when it is first shown. If it can't be loaded, it says why and what to do. */
export const later = <Part extends Component>(load: () => Promise<{ default: Part }>) =>
  defineAsyncComponent({
    loader: () => awaited(load()),
    loadingComponent: LoaderSpinner,
    errorComponent: LoadFailed,
  })
