/**
 * Gives types to two virtual modules of drawings by icon name, the second of which borrows its
 * type from the first.
 */
declare module 'virtual:icon-drawings/first' {
  import type { IconName } from '@/core/icon-names.ts'
  // Partial, because a module need not hold every icon: looking one up may give undefined.
  export type Drawings = Partial<Record<IconName, [d: string, fill_rule?: 'evenodd'][]>>
  const drawings: Drawings
  export default drawings
}

declare module 'virtual:icon-drawings/others' {
  import type { Drawings } from 'virtual:icon-drawings/first'
  const drawings: Drawings
  export default drawings
}
