import { buildAll } from '../../scripts/build-all.ts';
import { isBuilt } from '../../scripts/sources.ts';

/** Flows run against `dist/`, so it is built once before them. */
export async function setup(): Promise<void> {
  if (!isBuilt()) await buildAll();
}
