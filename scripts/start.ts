// `npm start`: opens the built desktop app on a company folder of its own. Where there is no screen, and with
// `--headless`, it runs the runtime alone and prints the address to open.
// With `--fake` it is the demo, in a folder apart: a fake engine answers, and no model is needed.
// Further arguments go to the runtime and come first, so they win: `npm start -- --data ~/company --port 4000`.
import { spawn } from 'node:child_process';
import { lstatSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { createInterface } from 'node:readline';
import { isPlainObject, tryParseJson } from '../common/json.ts';
import { findChromium } from '../desktop/platform/chromium/start-chromium.ts';
import { dataWord } from '../desktop/start/launch/launch-words.ts';
import { marks } from '../machine/companies/is-held.ts';
import { runningCompany } from '../machine/companies/running-company.ts';
import { readCommandLine } from '../runtime/start/command-line.ts';
import { desktopApp, projectDir, runtimeCli } from './folders.ts';

const usage = `npm start                      opens the app on the company in .company/
npm start -- --data <folder>   on the company in another folder
npm start -- --headless        without a window: prints the address to open in a browser
npm start -- --fake            a demo that needs no model

Without a window it also takes --port <n>, --workspace <folder>, --peer lan|tailscale|off and
--log, and --restore, which puts the newest backup in place of data that can't be read.`;

const { env } = process;
const given = process.argv.slice(2).filter((arg) => arg !== '--headless');
const isDemo = given.includes('--fake');
const args = [...given, '--data', join(projectDir, isDemo ? '.company-demo' : '.company')];
if (!readCommandLine(args, env, '')) {
  const isAsked = process.argv.includes('--help');
  console[isAsked ? 'log' : 'error'](usage);
  process.exit(isAsked ? 0 : 2);
}
const dataDir = resolve(args[args.indexOf('--data') + 1] ?? '');

const demoText = 'This is the demo: a fake engine answers for the agents, by echoing what you write.';
const realText = `The agents answer with the models you connect: a new company first asks for an API key or a local server.
For a demo that needs neither: npm start -- --fake`;

if (opensApp()) startApp();
else startRuntime();

function opensApp(): boolean {
  // What else a runtime can be told, the app decides itself.
  const forRuntime = given.some((arg) => arg.startsWith('--') && !['--data', '--fake'].includes(arg));
  const hasScreen = process.platform === 'linux' && env.DISPLAY && findChromium(env);
  if (!hasScreen || forRuntime || process.argv.includes('--headless')) return false;
  const runsWithoutWindow = runningCompany(dataDir) && !lstatSync(marks(dataDir).holder, { throwIfNoEntry: false });
  return !runsWithoutWindow;
}

function startApp(): void {
  console.log(`
Tamsel opens in a window of its own. Your company lives in ${dataDir}.
${isDemo ? demoText : realText}
Without a window, for the browser: npm start -- --headless
Ctrl+C quits it.
`);
  const demo = { OSTREL_TEST_DATA: dataDir, OSTREL_FAKE_ENGINE: '1', OSTREL_FAKE_PACE_MS: '120' };
  const app = spawn(process.execPath, [desktopApp, dataWord(dataDir)], {
    stdio: ['ignore', 'inherit', 'inherit'],
    env: isDemo ? { ...demo, ...env } : env,
  });
  // Ctrl+C reaches the app by itself, and this process ends with it.
  process.on('SIGINT', () => {});
  process.on('SIGTERM', () => app.kill('SIGTERM'));
  app.on('exit', (code) => process.exit(code ?? 1));
}

function startRuntime(): void {
  const runtime = spawn(process.execPath, [runtimeCli, ...args], {
    stdio: ['ignore', 'pipe', 'inherit'],
    // The fake engine writes at a pace one can watch.
    env: { OSTREL_FAKE_PACE_MS: '120', ...env },
  });
  createInterface(runtime.stdout).on('line', (line) => {
    const ready = tryParseJson(line);
    if (!isPlainObject(ready) || !ready.token) return console.log(line);
    console.log(`
Tamsel is running. Open this address, and keep it to yourself: it signs you in. The browser then stays signed in, and
asks for the address of a later start before it exports passwords or lets somebody in.

  http://127.0.0.1:${ready.port}/#token=${ready.token}

Your company lives in ${dataDir}.
${isDemo ? demoText : realText}
Ctrl+C stops it.`);
  });

  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => runtime.kill(signal));
  runtime.on('exit', (code) => {
    const other = code ? runningCompany(dataDir) : undefined;
    if (other) console.log(`\nOpen http://127.0.0.1:${other.port}/ in the browser where you are signed in.`);
    process.exit(code ?? 1);
  });
}
