/*
 * Declares the Italian catalogue, whose keys are limited to the English ones.
 */
import type { en } from '../en/index.ts'

export const it: Partial<Record<keyof typeof en, string>> = {}
