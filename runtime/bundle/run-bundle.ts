// What is started as `dist/runtime/runtime-cli.js` or `desktop-runtime.js`. The runtime itself (`runtime/runtime.ts`)
// lies beside them with its compile cache, which the build made: reading so much code anew would take half of every start.
// As `write-cache.js` it writes that cache, once all that a start takes has run.

import { createRequire } from 'node:module';
import { basename } from 'node:path';
import { fileURLToPath } from 'node:url';
import { compileBundle, writeBundleCache } from './compile-bundle.ts';

const bundle = fileURLToPath(new URL('runtime.cjs', import.meta.url));
const script = compileBundle(bundle);
const module: { exports: { running?: Promise<void> } } = { exports: {} };
script.runInThisContext()(createRequire(import.meta.url), module, import.meta.url);

if (basename(fileURLToPath(import.meta.url)) === 'write-cache.js') {
  void module.exports.running?.then(() => {
    writeBundleCache(bundle, script);
    process.exit();
  });
}
