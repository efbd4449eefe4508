import type { ModuleRecord, ModuleType, ShapeType } from '#common/publications.ts'
import { t } from '@/core/i18n/index.ts'
import type { IconName } from '@/core/icon-names.ts'

interface ModuleKind {
  /** Decides what draws it: `MediasModule`, `EditedText` or `ShapeDrawing`. */
  made_of: 'medias' | 'text' | 'shape'
  name: () => string
  has_caption: boolean
  /** Where pages are small or many, the picture of its first media stands for it. */
  is_still: boolean
  /** It has no corners that could be rounded. */
  is_round?: true
}

interface ShapeKind extends ModuleKind {
  icon: IconName
  /** What a new one begins with. */
  fields: Partial<ModuleRecord>
}

const medias = { made_of: 'medias', has_caption: true } as const
const shape = { made_of: 'shape', has_caption: false, is_still: true } as const
const line = { outline_width: 1, outline_color: '#000000' }

export const shapes: Record<ShapeType, ShapeKind> = {
  ellipsis: {
    ...shape,
    name: () => t('ellipsis'),
    icon: 'circle-fill',
    fields: { background_color: '#1d327f' },
    is_round: true,
  },
  rectangle: {
    ...shape,
    name: () => t('rectangle'),
    icon: 'square-fill',
    fields: { background_color: '#ffbe32' },
  },
  line: { ...shape, name: () => t('line'), icon: 'dash', fields: line },
  arrow: { ...shape, name: () => t('arrow'), icon: 'arrow-up-right-square', fields: line },
}

/** Every kind of module that a publication can hold, with what tells it from the others. */
export const kinds: Record<ModuleType, ModuleKind> = {
  text: { made_of: 'text', name: () => t('module.label.text'), has_caption: false, is_still: true },
  mosaic: { ...medias, name: () => t('module.label.mosaic'), is_still: true },
  carousel: { ...medias, name: () => t('module.label.carousel'), is_still: false },
  files: { ...medias, name: () => t('module.label.files'), is_still: false },
  ...shapes,
}

/** Nothing for a module whose kind this program doesn't know. */
export const kindOf = ({ module_type }: ModuleRecord): ModuleKind | undefined =>
  module_type && kinds[module_type]
