/*
 * Gives the French texts for task lists, including two that change with a number.
 */
import type { todo as en } from '../en/todo.ts'

/**
 * Bars separate the forms for none, one and several: list_of_notes_todo gives "Aucune tâche" for
 * 0, "1 tâche" for 1 and "5 tâches" for 5. Their order matters.
 */
export const todo: Record<keyof typeof en, string> = {
  new_note_todo: 'Nouvelle tâche',
  list_of_notes_todo: 'Aucune tâche | {count} tâche | {count} tâches',
  archived: 'Aucune tâche archivée | {count} tâche archivée | {count} tâches archivées',
  task_list: 'Liste de tâches',
  create_list: 'Créer une liste',
  create_list_instructions:
    'Donnez un titre à chaque liste, par exemple une liste par groupe ou par étape du projet.',
  note_content: 'Écrivez ici les détails de cette tâche',
  remove_todo_list: 'Supprimer la liste {name}',
  todo_list_was_removed: 'La liste a été supprimée',
}
