/*
 * Takes keys from one list and runs the steps made with them on another, where an ant has come
 * first, so a step that went by place would change the wrong entry.
 */
import { expect, test } from 'vitest'
import type { SourceMedia } from '#common/records.ts'
import { keysOf, moveMedia, removeMedia, setMediaOptions } from './media-list.ts'

const bee: SourceMedia = { meta_filename_in_project: 'bee' }
const ant: SourceMedia = { meta_filename_in_project: 'ant' }
const text: SourceMedia = { meta_filename: 'bee' }
const wide: SourceMedia = { ...bee, width_fraction: 0.6 }

/**
 * `wide` names the same file as `bee`, so its key differs from the first only by a turn number
 * added at the end.
 */
const [first_bee, its_text, , second_bee] = keysOf([bee, text, ant, wide])

/** Somebody else has put an ant before all others meanwhile. */
const theirs = [ant, bee, text, wide]

test.each([
  ['the second of two alike', removeMedia(second_bee!), [ant, bee, text]],
  ['one that has gone', removeMedia('project:gone'), undefined],
  ['to another place', moveMedia(its_text!, first_bee), [ant, text, bee, wide]],
  ['to the end', moveMedia(first_bee!), [ant, text, wide, bee]],
  ['before one that has gone', moveMedia(first_bee!, 'project:gone'), [ant, text, wide, bee]],
  [
    'with an option',
    setMediaOptions(new Map([[second_bee!, { objectFit: 'contain' }]])),
    [ant, bee, text, { ...wide, objectFit: 'contain' }],
  ],
])('changes %s', (_what, step, expected) => {
  expect(step(theirs)).toEqual(expected)
})
