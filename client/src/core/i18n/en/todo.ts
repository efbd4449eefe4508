/**
 * Words the task lists in English, with bars between the forms that compose chooses from by count.
 * In list_of_notes_todo, 0 gives “No task”, 1 gives “1 task” and 5 gives “5 tasks”; the spaces
 * around the bars are trimmed. The order none, one, more must stay, since formFor goes by position
 * alone.
 */
export const todo = {
  new_note_todo: 'New task',
  list_of_notes_todo: 'No task | {count} task | {count} tasks',
  archived: 'No task archived | {count} task archived | {count} tasks archived',
  task_list: 'Task list',
  create_list: 'Create a list',
  create_list_instructions:
    'Give each list a title, for example one list for each group or each step of the project.',
  note_content: 'Write the details of this task here',
  remove_todo_list: 'Delete the list {name}',
  todo_list_was_removed: 'The list has been deleted',
} as const
