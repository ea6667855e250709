import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

/** `dist/start.js` has this from the same depth. */
export const projectDir = fileURLToPath(new URL('..', import.meta.url));
export const distDir = join(projectDir, 'dist');
/** Where a build stands until it is whole. */
export const buildDir = `${distDir}.${process.pid}`;
export const runtimeCli = join(distDir, 'runtime', 'runtime-cli.js');
export const desktopRuntime = join(distDir, 'runtime', 'desktop-runtime.js');
export const desktopApp = join(distDir, 'desktop', 'desktop.js');
export const resourcesDir = join(projectDir, 'resources');
