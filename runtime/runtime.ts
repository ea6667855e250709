// The one bundle of both entries: started as `desktop-runtime.js` it serves the desktop process that forked it, else
// whoever ran `runtime-cli.js`.

import { basename } from 'node:path';
import { fileURLToPath } from 'node:url';
import { errorText } from '../common/errors.ts';
import { runForDesktop } from './desktop-runtime.ts';
import { runHeadless } from './runtime-cli.ts';

const entry = fileURLToPath(import.meta.url);
const run = basename(entry) === 'desktop-runtime.js' ? runForDesktop : runHeadless;

/** Fulfilled once the runtime stands. */
export const running = run(fileURLToPath(new URL('..', import.meta.url))).catch((error: unknown) => {
  console.error(`runtime failed to start: ${errorText(error)}`);
  process.exit(1);
});
