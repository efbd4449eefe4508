import type { en } from '../en/index.ts'

export const fr: Partial<Record<keyof typeof en, string>> = {}
