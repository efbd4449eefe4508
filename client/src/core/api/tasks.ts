/*
 * Starts long work on the server and resolves once it has answered with the task's id, not when
 * the work ends. Each method posts first and tells the hub afterwards, so a refused request
 * rejects and announces nothing. The preview differs in leaving the instructions as given and
 * telling no `task.started`.
 */
import type { ContentPath } from '#common/records.ts'
import { address, type Context } from './context.ts'

export interface Instructions {
  recipe?: string
  export_to_parent_folder?: boolean
  [field: string]: unknown
}

interface Order {
  path: ContentPath
  instructions: Instructions
}

/** Long work. Each request resolves with a task id; the room `task_<id>` tells the rest. */
export function taskRequests({ http, hub, ask }: Context) {
  async function start(url: string, instructions: Instructions) {
    const { task_id } = await ask(http.post<{ task_id: string }>(url, instructions, { patience: {} }))
    return task_id
  }

  return {
    async exportFolder({ path, instructions }: Order) {
      // Written into the caller's own object, which `task.started` then carries too; an explicit
      // false stays.
      instructions.export_to_parent_folder ??= true
      const task_id = await start(`${address(path)}/_export`, instructions)
      hub.emit('task.started', { task_id, instructions })
      hub.emit('hooks.exportFolder', { path })
      return task_id
    },

    async optimizeFile({ path, instructions }: Order) {
      instructions.export_to_parent_folder ??= false
      const task_id = await start(`${address(path)}/_optimize`, instructions)
      hub.emit('task.started', { task_id, instructions })
      hub.emit('hooks.optimizeFile', { path })
      return task_id
    },

    async generatePreviewForPublication({ path, instructions }: Order) {
      const task_id = await start(`${address(path)}/_generatePreview`, instructions)
      hub.emit('hooks.generatePreviewForPublication', { path })
      return task_id
    },
  }
}
