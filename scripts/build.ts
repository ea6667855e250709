import { rmSync } from 'node:fs';
import { errorText } from '../common/errors.ts';
import { buildDir } from './folders.ts';
import { isBuilt } from './sources.ts';

if (!isBuilt()) await build();

async function build(): Promise<void> {
  process.once('SIGINT', () => {
    rmSync(buildDir, { recursive: true, force: true });
    process.exit(130);
  });
  console.log('Building Tamsel. This takes up to a few minutes …');
  try {
    const { buildAll } = await import('./build-all.ts');
    await buildAll();
  } catch (error) {
    console.error(`Tamsel could not be built: ${errorText(error)}`);
    process.exitCode = 1;
  }
}
