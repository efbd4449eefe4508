/*
 * Italian wording for creating to-do lists, with advice on how to divide them.
 */
import type { todo as en } from '../en/todo.ts'

export const todo: Partial<Record<keyof typeof en, string>> = {
  create_list: 'Crea un elenco',
  create_list_instructions:
    'Dai un titolo a ogni elenco, ad esempio un elenco per ogni gruppo o per ogni fase del progetto.',
}
