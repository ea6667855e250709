import type { OwnNumbers } from '../../../../common/records/numbers.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import type { Finding } from '../../../storage/status-entry.ts';
import type { OpenFileProblem } from '../../../storage/text-files/open-file-problems.ts';
import type { SettingsFact } from '../status-facts.ts';

export function settingsFindings({ held, notice, editCopied }: SettingsFact): Finding[] {
  if (held.length === 0) return [notice ? ['needs you', cutText(notice, 140)] : ['ok', 'settings.json applied']];
  const sections = `${held.length === 1 ? 'section' : 'sections'} ${held.join(', ')}`;
  const place = editCopied ? 'settings.rejected.json' : 'settings.json under "Not applied"';
  const reason = `${sections} of settings.json not applied (the last good values stay; the edit is kept in ${place})`;
  return [['needs you', notice ? `${reason} – ${cutText(notice, 100)}` : reason]];
}

export function fileFindings(files: OpenFileProblem[]): Finding[] {
  return files.map(({ label, problem }) => [
    'needs you',
    `${label}: ${cutText(problem, 100)} – its last good state stays in use until the file is fixed`,
  ]);
}

export function numberFindings({ self }: { self?: OwnNumbers }): Finding[] {
  if (!self) {
    const reason =
      'this device has no number yet – new things take old-shape ids until a start or a link gives one (runtime/numbers)';
    return [['fallback', reason]];
  }
  const { device, user } = self;
  const stamps = `new chats, agents, spaces and schedules take stamps ${user}.${device}.n`;
  return [['ok', `this device is ${device}, its user ${user} – ${stamps}`]];
}
