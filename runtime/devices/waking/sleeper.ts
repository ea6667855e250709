// The small process that the desktop app leaves behind when the person quits it. It waits at the meeting server for a
// word of the company's other devices, and for scheduled work, and then starts the app:
// `sleeper.js <data folder> -- <program> <arguments>`.
import { join } from 'node:path';
import { asNumber, asObject } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { runningCompany } from '../../../machine/companies/runtime-json.ts';
import { holdFile } from '../../../machine/files/hold-file.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { spawnProcess } from '../../../machine/processes/spawn-process.ts';
import { SleepingPc } from './sleeping-pc.ts';

const [dataDir = '', , program = '', ...args] = process.argv.slice(2);
const lookMs = 5 * secondMs;
/** So that the answer gets out before this process ends. */
const lastWordMs = secondMs;

// An earlier one may still wait, when the app was open for a moment only.
const lock = holdFile(join(dataDir, 'wake.lock'));
const pc = lock && SleepingPc.of(dataDir, startApp);
if (pc) setInterval(look, lookMs);
else process.exit();

function look(): void {
  const due = asNumber(asObject(readJsonFile(join(dataDir, 'next-due.json'))).at);
  if (runningCompany(dataDir) || !pc?.mayWake()) process.exit();
  if (due !== undefined && due <= Date.now()) startApp();
}

function startApp(): void {
  spawnProcess(program, args, { detached: true, stdio: 'ignore' })
    .on('error', () => {})
    .unref();
  setTimeout(() => process.exit(), lastWordMs);
}
