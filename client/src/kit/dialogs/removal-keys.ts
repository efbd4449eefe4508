let last_key: string | undefined
document.addEventListener('keydown', ({ key }) => (last_key = key), true)
for (const press of ['pointerdown', 'click'])
  document.addEventListener(press, () => (last_key = undefined), true)

/**
 * Whether a question comes from Backspace or Delete. Somebody may be typing, and the next space must not confirm what
 * they never asked for.
 */
export const isAskedByKey = () => last_key === 'Backspace' || last_key === 'Delete'
