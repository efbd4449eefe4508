/*
 * Reads texts that name pages and texts that don't, where one bad part, such as the gap in `1,,3`,
 * voids the whole answer.
 */
import { expect, test } from 'vitest'
import { readPageRanges, type PageRange } from './page-ranges.ts'

test.each<[string, PageRange[] | undefined]>([
  ['3', [[3, 3]]],
  [' 2 - 5 ', [[2, 5]]],
  [
    '2-6, 9,12-16',
    [
      [2, 6],
      [9, 9],
      [12, 16],
    ],
  ],
  ['', undefined],
  ['0', undefined],
  ['5-2', undefined],
  ['2-', undefined],
  ['1;3', undefined],
  ['1,,3', undefined],
])('%j are the pages %j', (text, ranges) => expect(readPageRanges(text)).toEqual(ranges))
