/*
 * Builds one line of text from package.json and npm's record in node_modules, reading both files
 * anew at each call.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { runtime } from '../runtime.ts'

const read = (...place: string[]) => JSON.parse(readFileSync(path.join(runtime.appRoot, ...place), 'utf8'))

/** The libraries of the program with their installed versions, as npm noted them. */
export function getDependenciesWithVersions(): string {
  try {
    const { dependencies, optionalDependencies, devDependencies } = read('package.json')
    const { packages } = read('node_modules', '.package-lock.json')
    // Only a copy at the top of node_modules counts; without one the name gets NOT_INSTALLED.
    return Object.keys({ ...dependencies, ...optionalDependencies, ...devDependencies })
      .sort((one, other) => one.localeCompare(other))
      .map((name) => `${name}:${packages[`node_modules/${name}`]?.version ?? 'NOT_INSTALLED'}`)
      .join(', ')
  } catch (error) {
    // The failure becomes the answer itself, so the caller sees no exception.
    return `Error reading dependencies: ${(error as Error).message}`
  }
}
