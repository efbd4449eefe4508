import type { PageGlobals } from '#common/app_infos.ts'

declare global {
  // eslint-disable-next-line @typescript-eslint/no-empty-object-type -- the page's own globals
  interface Window extends PageGlobals {}
}
