/**
 * Limits a value to seven fixed names, checked only at compile time.
 */
export type CreatorType = 'capture' | 'import' | 'resources' | 'write' | 'embed' | 'table' | 'shapes'
