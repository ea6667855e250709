import { throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { isPackageName } from '../sdk/android-sdk.ts';
import type { PhoneCommands } from './maintenance.ts';

export const logPriorities = ['V', 'D', 'I', 'W', 'E', 'F'] as const;

export interface LogRequest {
  count?: number;
  tag?: string;
  package?: string;
  priority?: (typeof logPriorities)[number];
  since?: string;
}

const mostChars = 24_000;
/** A line that passes all by itself: in JSON a character may take six. */
const longestLine = Math.floor((mostChars - 3) / 6);
const isoTime = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d{1,3})?(?:Z|[+-]\d\d:\d\d)$/;

export async function readPhoneLog(phone: PhoneCommands, request: LogRequest): Promise<object> {
  const { count = 100, tag, package: name, priority = 'V', since } = request;
  if (tag !== undefined && !/^[\w.][\w.-]{0,79}$/.test(tag)) {
    throwBadRequest('Use priority V, D, I, W, E or F and an optional plain log tag.');
  }
  const from = since === undefined ? undefined : Date.parse(since);
  if (from !== undefined && !(isoTime.test(since ?? '') && Number.isFinite(from))) {
    throwBadRequest('since must be an ISO timestamp with a time zone, like 2026-01-01T12:00:00Z.');
  }
  const pid = name === undefined ? undefined : await processOf(phone, name);
  if (pid === 'none') return { lines: [], truncated: false, note: 'The app’s main process is not running.' };
  const filter = tag ? `${tag}:${priority} '*:S'` : `'*:${priority}'`;
  const line = `logcat -d -t ${count} -v threadtime,epoch,usec ${pid ? `--pid=${pid} ` : ''}${filter}`;
  const output = await phone.shell(line, { maxBytes: 2 * 1024 * 1024 });
  const lines = output
    .split(/\r?\n/)
    .filter((one) => one && !/^--------- (?:beginning of|switch to) /.test(one))
    .filter((one) => from === undefined || loggedAt(one) >= from);
  return newestOf(lines, count);
}

async function processOf(phone: PhoneCommands, name: string): Promise<string> {
  if (!isPackageName(name)) throwBadRequest('Pass a valid Android package, like com.example.app.');
  const { code, stdout, stderr } = await phone.run(['shell', `pidof ${name}`], { maxBytes: 4096, allowFailure: true });
  const found = stdout.trim();
  if (code === 1 && !found && !stderr.trim()) return 'none';
  if (code === 0 && /^[1-9]\d*$/.test(found)) return found;
  throwUnavailable('Could not find one running main process for that package. No unfiltered logs were read.');
}

function loggedAt(line: string): number {
  const [, seconds] = /^\s*(\d+\.\d+)/.exec(line) ?? [];
  return seconds ? Number(seconds) * 1000 : -1;
}

function newestOf(lines: string[], count: number): { lines: string[]; truncated: boolean } {
  const taken: string[] = [];
  for (let [at, size] = [lines.length - 1, 0]; at >= 0 && taken.length < count; at--) {
    const line = lines[at] ?? '';
    size += JSON.stringify(line).length + 1;
    if (size > mostChars && taken.length > 0) break;
    taken.unshift(size > mostChars ? firstChars(line, longestLine) : line);
    if (size > mostChars) break;
  }
  return { lines: taken, truncated: taken.length < lines.length || taken.at(-1) !== lines.at(-1) };
}
