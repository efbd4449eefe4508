import type { ContentPath } from './records.ts'

export interface Screen {
  /** As the client's router reads it. */
  address: string
  /** Folders and lists that it shows at once: the page asks for them while its scripts still arrive. */
  folders?: ContentPath[]
  /** Most people begin here: all its scripts come in one file, and the typefaces of publications later. */
  is_beginning?: true
}

/** What each address shows first, named after the component, whose files the page asks for at once. */
export const screens = {
  HomeView: { address: '/', folders: ['', 'spaces'], is_beginning: true },
  SpaceView: { address: '/+:space_slug', folders: ['spaces/:space_slug', 'spaces/:space_slug/projects'] },
  ProjectView: {
    address: '/+:space_slug/:project_slug',
    folders: ['spaces/:space_slug', 'spaces/:space_slug/projects/:project_slug'],
    is_beginning: true,
  },
  PublicationView: { address: '/+:space_slug/:project_slug/publications/:publication_slug' },
  AuthorsView: { address: '/@' },
  AuthorView: { address: '/@:author_slug' },
  PageView: { address: '/p/:page_slug' },
} satisfies Record<string, Screen>
