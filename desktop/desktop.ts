// The desktop app's process: `dist/desktop/desktop.js`.
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { openLinuxShell } from './platform/linux/open-linux-shell.ts';
import { startApp } from './start/start-app.ts';

const script = fileURLToPath(import.meta.url);
const appDir = dirname(dirname(script));
const { env } = process;

await startApp({
  args: process.argv.slice(2),
  env,
  script,
  appDir,
  openShell(dataDir, log) {
    if (process.platform !== 'linux') throw new Error('The desktop app runs on Linux only so far.');
    const icon = join(appDir, 'ui', 'icon.png');
    const profile = join(dataDir, 'Partitions', 'window');
    return openLinuxShell({ env, icon, log, profile, pageScripts: join(appDir, 'desktop', 'page') });
  },
});
