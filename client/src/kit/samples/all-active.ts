import { inject, type InjectionKey, type Ref } from 'vue'

/** Shows the samples that follow it in their active state. */
export const all_active_key = Symbol('all active') as InjectionKey<Ref<boolean>>

export const useAllActive = () => inject(all_active_key)!
