import { computed, nextTick, onScopeDispose, ref, watch, type Ref } from 'vue'
import { inTurn } from '#common/in-turn.ts'
import { codeOf, type ErrorCode } from '#common/errors.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { holdPage } from '@/core/page/hold-page.ts'
import { tellFailure } from '@/core/telling/tell-failure.ts'
import { toast } from '@/core/telling/toasts.ts'
import { copy } from '@/core/values/copy.ts'
import { changeMeta, heldRecord } from './change-meta.ts'

export interface FieldSaveOptions<T> {
  /** The value as it is stored, usually a property of the field. */
  stored: () => T
  /** The folder or file that holds the value. Without one nothing is sent: see `announce`. */
  path?: () => ContentPath | undefined
  /** What is written for a value; several keys may travel together. */
  fields: (value: T) => Fields
  /** Hands the value to the field's user, who stores it; called when there is no path. */
  announce?: (value: T) => void
  /** For lists that several people change at once: reads them from stored fields, and keeps what each person did. */
  shared?: {
    read: (stored: Fields) => T
    merge: (changes: { before: T; mine: T; theirs: T }) => T
  }
  /**
   * What somebody else has stored, in words or markup, for whoever is about to replace it. Nobody is asked about what
   * has no words.
   */
  tell?: (stored: Fields) => string
  /** Goes on editing after a failure, so that what was typed can be mended; otherwise the stored state shows again. */
  keep_draft?: boolean
  /** The sentence for a failure that the field can explain, in place of the usual ones. */
  explain?: (code: ErrorCode) => string | undefined
}

/**
 * How every field of the kit edits and saves its value. Only `save` writes, and only a person's act may call it;
 * a value that merely arrives replaces the draft, unless somebody is changing it.
 */
export function useFieldSave<T>(options: FieldSaveOptions<T>) {
  const draft = ref(copy(options.stored())) as Ref<T>
  /** What the draft was last equal to without anybody's doing. */
  const base = ref(copy(options.stored())) as Ref<T>
  const is_editing = ref(false)
  const saves_under_way = ref(0)
  /** What somebody else saved since the draft was begun. It stays until it was shown, and `save` is called again. */
  const theirs = ref('')
  /** The fields as they were stored then; what is shown of them may be a default, or the words of an older field. */
  let known = storedFields()

  const touched = computed(() => !isSame(draft.value, base.value))
  const saving = computed(() => saves_under_way.value > 0)
  const is_draft = () => touched.value && (is_editing.value || Boolean(options.keep_draft))
  onScopeDispose(holdPage(is_draft), true)

  watch(
    () => copy(options.stored()),
    (arrived, former) => {
      if (isSame(arrived, former)) return
      if (!options.shared && (touched.value || saving.value)) return
      draft.value = copy(merged({ before: base.value, mine: draft.value, theirs: arrived }))
      base.value = arrived
      known = storedFields()
    },
  )

  function storedFields(): Fields {
    const shown = options.fields(base.value)
    const path = options.path?.()
    const record: Fields | undefined = path === undefined ? undefined : heldRecord(path)
    return record ? Object.fromEntries(Object.keys(shown).map((name) => [name, record[name]])) : shown
  }

  function merged(changes: { before: T; mine: T; theirs: T }) {
    const { before, mine, theirs } = changes
    if (isSame(mine, before)) return theirs
    return isSame(theirs, before) ? mine : options.shared!.merge(changes)
  }

  function showStored() {
    base.value = copy(options.stored())
    draft.value = copy(base.value)
    theirs.value = ''
    known = storedFields()
  }

  function edit() {
    showStored()
    is_editing.value = true
  }

  function cancel() {
    showStored()
    is_editing.value = false
  }

  /** Saves the draft, or the value given, which becomes the draft. Answers whether it is stored. */
  async function save(value: T = draft.value): Promise<boolean> {
    const sent = copy(value)
    const path = options.path?.()
    draft.value = copy(sent)
    if (path !== undefined) return send(path, sent)
    base.value = copy(sent)
    is_editing.value = false
    options.announce?.(sent)
    return true
  }

  async function send(path: ContentPath, sent: T) {
    const former = copy(options.stored())
    const before = copy(base.value)
    const letPageGo = holdPage()
    saves_under_way.value++
    try {
      if (!(await inTurn(path, () => store(path, { before, mine: sent })))) return false
      await nextTick() // the stored value comes back through the property
      const is_back = !isSame(options.stored(), former)
      base.value = is_back ? copy(options.stored()) : sent
      if (is_back) known = storedFields()
      const typed_on = !isSame(draft.value, sent)
      if (!typed_on) draft.value = copy(base.value)
      // Lists merge by themselves; any other draft was changed by somebody who isn't done.
      if (!typed_on || options.shared) is_editing.value = false
      return true
    } catch (error) {
      report(codeOf(error))
      if (!options.keep_draft && saves_under_way.value === 1) cancel()
      return false
    } finally {
      saves_under_way.value--
      letPageGo()
    }
  }

  /** Answers with false when there is something to be read first. */
  async function store(path: ContentPath, changes: { before: T; mine: T }) {
    const { shared, fields, keep_draft } = options
    const new_meta = fields(changes.mine)
    if (shared)
      known = await changeMeta({
        path,
        known,
        change: (stored) => fields(merged({ ...changes, theirs: shared.read(stored) })),
      })
    else if (is_editing.value || keep_draft) return replace(path, new_meta)
    else await api.updateMeta({ path, new_meta })
    return true
  }

  async function replace(path: ContentPath, new_meta: Fields) {
    const seen = known
    theirs.value = ''
    await changeMeta({
      path,
      known: seen,
      change(stored) {
        known = stored
        if (!isSame(stored, seen) && !isSame(stored, new_meta))
          theirs.value = (options.tell ?? wordsOf)(stored)
        return theirs.value ? undefined : new_meta
      },
    })
    if (!theirs.value) known = new_meta
    return !theirs.value
  }

  function report(code: ErrorCode) {
    const explanation = options.explain?.(code)
    if (explanation) return toast.error(explanation)
    tellFailure({ code })
  }

  return { draft, touched, saving, is_editing, theirs, edit, save, cancel }
}

function wordsOf(stored: Fields) {
  const [value] = Object.values(stored)
  return typeof value === 'string' || typeof value === 'number' ? String(value) : ''
}

export function isSame(one: unknown, other: unknown) {
  return one === other || JSON.stringify(one) === JSON.stringify(other)
}
