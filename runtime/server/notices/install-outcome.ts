import { closeSync, fstatSync, readSync } from 'node:fs';
import { join } from 'node:path';
import { openSync } from '../../../machine/files/open-file.ts';
import type { Services } from '../../services.ts';
import type { InstallRecord } from '../../storage/installs/install-record.ts';

/** "not-started": the app that wrote the record still runs. "blocked": by Windows Smart App Control. */
type InstallOutcome = 'not-started' | 'landed' | 'reinstalled' | 'blocked' | 'failed';

const tailBytes = 4096;
/** On Windows the installer has its say, an AppImage is replaced. */
const lastWord = /installer ended|replac(?:ed|ing failed);/;
const goodWord = /\(exit code 0\)|replaced;/;
const blockedExit = '(exit code 1073751882)';

export function installOutcome(
  services: Services,
  { to, from, pid, at }: InstallRecord,
  version: string,
): InstallOutcome {
  if (pid !== undefined && pid === services.host.app.pid) return 'not-started';
  if (to ? version === to : version !== from) return 'landed';
  const { lines, changedAt } = installerLog(services);
  // An attempt may end without a word of an installer, where an earlier one had its say.
  const begun = lines.findLastIndex((line) => line.includes('helper started'));
  const ended = lines.slice(begun + 1).findLast((line) => lastWord.test(line)) ?? '';
  if (ended.includes(blockedExit)) return 'blocked';
  return !to && changedAt >= at && goodWord.test(ended) ? 'reinstalled' : 'failed';
}

/** The last lines that the desktop's update helper wrote; none without a log. */
export function installerLog({ paths }: Services): { lines: string[]; changedAt: number } {
  let file: number | undefined;
  try {
    file = openSync(join(paths.logs, 'update-helper.log'), 'r');
    const { size, mtimeMs } = fstatSync(file);
    const tail = Buffer.alloc(Math.min(size, tailBytes));
    readSync(file, tail, 0, tail.length, size - tail.length);
    return { lines: `${tail}`.split('\n').flatMap((line) => line.trim() || []), changedAt: mtimeMs };
  } catch {
    return { lines: [], changedAt: 0 };
  } finally {
    if (file !== undefined) closeSync(file);
  }
}
