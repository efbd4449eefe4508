/** Where texts and screens lead outside this installation. */
export const sites = {
  product: 'https://tresk.example/',
  /** Answers with the latest version of the program. */
  versions: 'https://tresk.example/appversions/tresk.json',
  maker: 'https://tresk.example/maker',
  forum: 'https://tresk.example/forum',
  publishingTutorial: 'https://tresk.example/forum/publish-online',
  source: 'https://tresk.example/source',
  freeArtLicense: 'https://artlibre.org/',
  fontTool: 'https://gwfh.mranftl.com/fonts',
  stadiaMaps: 'https://stadiamaps.com/',
} as const
