declare module 'virtual:icon-drawings' {
  import type { IconName } from '@/core/icon-names.ts'
  const drawings: Record<IconName, string>
  export default drawings
}
