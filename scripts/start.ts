// `npm start`: runs the built runtime on a company folder of its own and prints the address to open.
// With `--fake` it is the demo, in a folder apart: a fake engine answers, and no model is needed.
// Further arguments go to the runtime and come first, so they win: `npm start -- --data ~/company --port 4000`.
import { spawn } from 'node:child_process';
import { join, resolve } from 'node:path';
import { createInterface } from 'node:readline';
import { isPlainObject, tryParseJson } from '../common/json.ts';
import { runningCompany } from '../machine/companies/runtime-json.ts';
import { projectDir, runtimeCli } from './folders.ts';

const isDemo = process.argv.includes('--fake');
const args = [...process.argv.slice(2), '--data', join(projectDir, isDemo ? '.company-demo' : '.company')];
const dataDir = resolve(args[args.indexOf('--data') + 1] ?? '');
const runtime = spawn(process.execPath, [runtimeCli, ...args], {
  stdio: ['ignore', 'pipe', 'inherit'],
  // The fake engine writes at a pace one can watch.
  env: { OSTREL_FAKE_PACE_MS: '120', ...process.env },
});

const demoText = 'This is the demo: a fake engine answers for the agents, by echoing what you write.';
const realText = `The agents answer with the models you connect: a new company first asks for an API key or a local server.
For a demo that needs neither: npm start -- --fake`;

createInterface(runtime.stdout).on('line', (line) => {
  const ready = tryParseJson(line);
  if (!isPlainObject(ready) || !ready.token) return console.log(line);
  console.log(`
Tamsel is running. Open this address, and keep it to yourself: it signs you in. The browser then stays signed in.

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
