/*
 * Lets two people make a change at once through `action` and checks that `afterwards` runs in the
 * order of the changes.
 */
import type { Response } from 'express'
import { expect, it } from 'vitest'
import { workFor } from '../../store/disk/queues.ts'
import { giveWay } from '../../store/disk/slices.ts'
import { action } from './action.ts'
import type { Call } from './router.ts'

it('tells changes in the order in which they were made, whatever else their makers want', async () => {
  const told: string[] = []
  const change = (person: string) =>
    workFor(['school', person], () => {
      const handle = action({
        event: 'change',
        about: () => ({}),
        failure: () => 'Failed to change',
        run: async () => ({ answer: {}, afterwards: () => told.push(person) }),
      })
      return handle({ caller: { person }, response: { json() {} } as unknown as Response } as Call)
    })
  // Fills ana's queue first. If `action` gave way before `afterwards`, her change would wait
  // behind these three and ben's could be told before it.
  workFor(['school', 'ana'], () => [1, 2, 3].forEach(giveWay))
  await Promise.all([change('ana'), change('ben')])
  expect(told).toEqual(['ana', 'ben'])
})
