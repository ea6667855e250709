import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { errorText } from '../../../common/errors.ts';
import { asNumber, asObject } from '../../../common/json.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import type { QuitCause } from '../launch/decide-launch.ts';
import { type LauncherContext, toolMs } from './launcher-context.ts';
import { taskDefinition } from './task-definition.ts';

/** `launcher.json`, which is there as long as the task is. */
interface TaskRecord {
  task: string;
  hash: string;
  due: number | null;
}

const recordFile = (dataDir: string) => join(dataDir, 'launcher.json');
/** The quit waits for it. */
const dueLimitMs = 5 * secondMs;
const minLeadMs = 2 * minuteMs;

export async function applyWindowsTask(on: boolean, context: LauncherContext): Promise<void> {
  const { dataDir, run, log } = context;
  const record = readRecord(dataDir);
  const isThere = async (task: string) => (await run('schtasks', ['/Query', '/TN', task], toolMs)).code === 0;
  if (on) {
    if (record?.hash === fingerprint(context) && (await isThere(record.task))) return;
    await writeTask(context, null);
    return;
  }
  if (!record) return;
  const { code, stderr } = await run('schtasks', ['/Delete', '/TN', record.task, '/F'], toolMs);
  if (code !== 0 && (await isThere(record.task))) log(`launcher task not removed: ${stderr.trim()}`);
  else rmSync(recordFile(dataDir), { force: true });
}

/**
 * After the last step of a quit: an update's leaves the next scheduled work to the system, one by the person takes such
 * a start back.
 */
export async function armDueStart(on: boolean, by: QuitCause | undefined, context: LauncherContext): Promise<void> {
  const { platform, packaged, testMode, dataDir, log } = context;
  if (platform !== 'win32' || !packaged || testMode || !on || (by !== 'person' && by !== 'update')) return;
  try {
    const now = Date.now();
    const next = asNumber(asObject(readJsonFile(join(dataDir, 'next-due.json'))).at);
    const due = by === 'update' && next !== undefined && next > now ? Math.max(next, now + minLeadMs) : null;
    const record = readRecord(dataDir);
    if (record?.hash === fingerprint(context) && record.due === due) return;
    await writeTask(context, due, dueLimitMs);
  } catch (error) {
    log(`launcher due start not written: ${errorText(error)}`);
  }
}

async function writeTask(context: LauncherContext, due: number | null, limitMs = toolMs): Promise<void> {
  const { dataDir, run, log } = context;
  const file = join(dataDir, 'tmp', 'launcher-task.xml');
  const task = taskName(context);
  try {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, `\uFEFF${taskDefinition(context, due)}`, 'utf16le');
    const { code, stderr, stdout } = await run('schtasks', ['/Create', '/TN', task, '/XML', file, '/F'], limitMs);
    if (code === 0) {
      const record: TaskRecord = { task, hash: fingerprint(context), due };
      writeFileAtomic(recordFile(dataDir), `${JSON.stringify(record)}\n`);
    } else log(`launcher task not created: ${stderr.trim() || stdout.trim()}`);
  } finally {
    rmSync(file, { force: true });
  }
}

/** The accounts of a PC share one list of tasks, in which a backslash begins a folder. */
function taskName({ name, user }: LauncherContext): string {
  return `${name} launcher for ${user}`.replace(/[\\/:*?"<>|]/g, '-');
}

function fingerprint(context: LauncherContext): string {
  return sha256Hex(`${taskName(context)}\n${taskDefinition(context, null)}`);
}

function readRecord(dataDir: string): TaskRecord | undefined {
  const { task, hash, due } = asObject(readJsonFile(recordFile(dataDir)));
  if (typeof task !== 'string' || typeof hash !== 'string') return undefined;
  return { task, hash, due: asNumber(due) ?? null };
}
