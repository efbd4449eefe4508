export interface FieldDeclaration {
  type: 'string' | 'number' | 'boolean' | 'array' | 'object' | 'people'
  unique?: boolean
  required?: boolean
  options?: string[]
  default?: string
}

export interface Resolutions {
  resolutions: number[]
}

/** What one folder type may hold; the whole schema is the item of the content root. */
export interface SchemaItem {
  fields?: Record<string, FieldDeclaration>
  $files?: { fields?: Record<string, FieldDeclaration>; thumbs?: Resolutions }
  $folders?: Record<string, SchemaItem>
  $cover?: { width: number; height: number; thumbs: Resolutions }
  $can_be_created_by?: 'everyone' | 'logged-in'
  slug_naming?: 'sequence'
  slug_sequence_start?: number
}
