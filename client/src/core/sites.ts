/** Where texts and screens lead outside this installation, whoever runs it. */
export const sites = {
  freeArtLicense: 'https://artlibre.org/',
  fontTool: 'https://gwfh.mranftl.com/fonts',
  stadiaMaps: 'https://stadiamaps.com/',
} as const
