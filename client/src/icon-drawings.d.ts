declare module 'virtual:icon-drawings' {
  import type { IconName } from '@/core/icon-names.ts'
  const drawings: Record<IconName, [d: string, fill_rule?: 'evenodd'][]>
  export default drawings
}
