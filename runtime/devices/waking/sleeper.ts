// The small process that the desktop app leaves behind when the person quits it. It waits for reminders and
// scheduled work, and at the meeting server for a word of the company's other devices, and then starts the app:
// `sleeper.js <data folder> -- <program> <arguments>`.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { asNumber, asObject } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { runningCompany } from '../../../machine/companies/running-company.ts';
import { holdFile } from '../../../machine/files/hold-file.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { spawnProcess } from '../../../machine/processes/spawn-process.ts';
import { SleepingPc } from './sleeping-pc.ts';

const [dataDir = '', , program = '', ...args] = process.argv.slice(2);
const lookMs = 5 * secondMs;
/** The app takes a moment to start, and is to ring on time. */
const leadMs = 30 * secondMs;
const begunAt = Date.now();
/** So that the answer gets out before this process ends. */
const lastWordMs = secondMs;

// An earlier one may still wait, when the app was open for a moment only.
const lock = holdFile(join(dataDir, 'wake.lock'));
if (!lock) process.exit();
process.on('exit', () => lock.close());
const pc = SleepingPc.of(dataDir, startApp);
setInterval(look, lookMs);
look();

function look(): void {
  const due = asNumber(asObject(readJsonFile(join(dataDir, 'next-due.json'))).at);
  // The file goes when the person turns waking off, and with the company.
  const mayStart = existsSync(join(dataDir, 'wake.json')) && (due !== undefined || pc?.mayWake());
  if (runningCompany(dataDir) || !mayStart) process.exit();
  if (due === undefined) return;
  // Whoever quits right before something is due sees the app close first.
  const startAt = due - leadMs < begunAt ? due : due - leadMs;
  if (startAt <= Date.now()) startApp();
}

function startApp(): void {
  spawnProcess(program, args, { detached: true, stdio: 'ignore' })
    .on('error', () => {})
    .unref();
  setTimeout(() => process.exit(), lastWordMs);
}
