import type { chats as en } from '../en/chats.ts'

export const chats: Partial<Record<keyof typeof en, string>> = {}
