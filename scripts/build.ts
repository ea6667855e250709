import { rmSync } from 'node:fs';
import { errorText } from '../common/errors.ts';
import { buildAll } from './build-all.ts';
import { buildDir } from './folders.ts';

process.once('SIGINT', () => {
  rmSync(buildDir, { recursive: true, force: true });
  process.exit(130);
});

console.log('Building Tamsel. This takes up to a few minutes …');
try {
  await buildAll();
} catch (error) {
  console.error(`Tamsel could not be built: ${errorText(error)}`);
  process.exitCode = 1;
}
