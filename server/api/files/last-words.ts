import { CodedError, codeOf } from '#common/errors.ts'
import { placeOfLastWords, useUpLastWords } from '../../live/last-words.ts'
import { Refusal } from '../../rights/refusal.ts'
import { getFile, updateFile } from '../../store/file.ts'
import { action, named } from '../handling/action.ts'
import type { Check } from '../handling/router.ts'
import { tellFileUpdated } from '../handling/tell.ts'

/** Whoever was writing a text when their right to it ended. */
export const hadOpen: Check = async ({ body: { key }, place: { path_to_meta } }) => {
  if (placeOfLastWords(key)?.path !== path_to_meta)
    throw new Refusal(403, 'not_allowed', `Nobody was writing ${path_to_meta} just now`)
}

/** Stores what they wrote until then, on top of what others have saved: that comes back for them to add theirs. */
export const storeLastWords = action({
  event: 'update_file',
  about: named('path_to_meta'),
  failure: ({ place }) => `Failed to store the last words in ${place.path_to_meta}`,
  async run({ place: { path_to_meta }, body: { key, text }, request }) {
    const { field } = placeOfLastWords(key)!
    if (typeof text !== 'string') throw new CodedError('not_allowed', 'Only a text can be stored')
    const known = request.headers['if-match'] ?? ''
    const changed_data = await updateFile({ path_to_meta, data: { [field]: text }, known }).catch(
      async (error) => {
        if (codeOf(error) !== 'changed_meanwhile') throw error
        throw new CodedError('changed_meanwhile', undefined, (await getFile({ path_to_meta }))[field] ?? '')
      },
    )
    useUpLastWords(key)
    return {
      answer: { status: 'ok', changed_data, path_to_meta },
      afterwards: () => tellFileUpdated(path_to_meta, changed_data),
    }
  },
})
