import type { FileRecord, FolderRecord } from '#common/records.ts'

/** What a bin hands to whoever draws the previews of its entries. */
export interface BinPreview {
  project: FolderRecord & FileRecord
  context: 'tiny'
  display_original_space: false
  can_edit: false
}
