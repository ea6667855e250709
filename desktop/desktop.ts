// The desktop app's process: `dist/desktop/desktop.js`.
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { hasScreen } from './platform/linux/has-screen.ts';
import { openLinuxShell } from './platform/linux/open-linux-shell.ts';
import { strangeWord, usage } from './start/launch/launch-words.ts';
import { startApp } from './start/start-app.ts';
import { brokerScript } from './updates/broker/broker-script.ts';
import { elevatedWord, runElevatedStep } from './updates/broker/elevated-step.ts';

const script = fileURLToPath(import.meta.url);
const { env, platform, execPath } = process;
const args = process.argv.slice(2);
const appDir = dirname(dirname(script));

if (args.includes(elevatedWord)) {
  process.exit(await runElevatedStep({ args, script: brokerScript(platform, appDir), exe: execPath }));
}

if (args.includes('--help')) {
  console.log(usage);
  process.exit(0);
}
const strange = strangeWord(args);
if (strange !== undefined) {
  console.error(`Tamsel knows no "${strange}".\n\n${usage}`);
  process.exit(2);
}

await startApp({
  args,
  env,
  script,
  appDir,
  // One screen may be written as ":0" and as ":0.0".
  screen: platform === 'linux' ? env.DISPLAY?.replace(/\.\d+$/, '') : undefined,
  hasScreen: async () => platform !== 'linux' || hasScreen(env),
  openShell(dataDir, log, { opensWindow = false } = {}) {
    if (platform !== 'linux') throw new Error('The desktop app runs on Linux only so far.');
    const icon = join(appDir, 'ui', 'icon.png');
    const profile = join(dataDir, 'Partitions', 'window');
    const pageScripts = join(appDir, 'desktop', 'page');
    const agentProfiles = join(dataDir, 'browser-profiles');
    return openLinuxShell({ env, icon, log, opensWindow, profile, pageScripts, agentProfiles });
  },
});
