type Screen = 'AdminSettings'

/** Screens that aren't built yet; `app/screens-to-come.ts` names them. */
export const screens_to_come = new Set<Screen>()

/** Whether a screen is there. The buttons that open it wait for it. */
export const isThere = (screen: Screen) => !screens_to_come.has(screen)
