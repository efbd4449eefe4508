import('./main.ts')
