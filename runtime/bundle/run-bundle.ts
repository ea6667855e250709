// What is started as `dist/runtime/runtime-cli.js` or `desktop-runtime.js`. The runtime itself (`runtime/runtime.ts`)
// lies beside them with its compile cache, which the build made: reading so much code anew would take half of every start.

import { createRequire } from 'node:module';
import { fileURLToPath } from 'node:url';
import { compileBundle } from './compile-bundle.ts';

const bundle = fileURLToPath(new URL('runtime.cjs', import.meta.url));
compileBundle(bundle)(createRequire(import.meta.url), import.meta.url);
