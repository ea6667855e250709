import { buildAll } from '../../scripts/build-all.ts';

/** Flows run against `dist/`, so it is built once before them. */
export async function setup(): Promise<void> {
  await buildAll();
}
