import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { isGiven, isPlainObject, trimmed } from '../../../common/json.ts';
import { type SecurityMode, securityModes } from '../../../common/security/security-settings.ts';
import { securityTextPath } from '../../../common/security/security-topics.ts';
import { parseSettingsText } from '../../../common/settings/parse-settings-text.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { normalizeText } from '../../../common/text/normalize-text.ts';
import { copiesDir } from '../../../machine/companies/data-copies.ts';
import { copyFileSync } from '../../../machine/files/open-file.ts';
import { readTextFile } from '../../../machine/files/read-text-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import type { Log } from '../../../machine/log/log.ts';
import { dataEntries } from '../../storage/data-entries.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import { fillName } from '../texts/text-files.ts';
import { releasedFolders } from './released-folders.ts';

type Folders = Pick<DataPaths, 'data' | 'resources'>;

/** Bot checks have a topic of their own now. */
const captchaLines = [
  '„Ich bin kein Roboter“-Prüfungen (CAPTCHAs) löse ich nicht.',
  `I don't solve "I'm not a robot" checks (CAPTCHAs).`,
];

const carefulText =
  'I can read and look where it helps. I change, install and delete on my own only in our workspace, my home project, this company’s data folder and released folders, or at the person’s request. For other changes I ask first.';

/**
 * Moves the old profile keys `pcAccess` and `forEveryAgent` into the security section and texts. The keys go last,
 * so a move that was cut off is finished by the next start.
 */
export function migrateLegacySecurity(paths: Folders, log: Log): void {
  const file = join(paths.data, dataEntries.settings);
  const before = textAt(file);
  const parsed = parseSettingsText(before ?? '');
  if (!('data' in parsed) || !isPlainObject(parsed.data.profile)) return;
  const { pcAccess, forEveryAgent, ...profile } = parsed.data.profile;
  if (pcAccess === undefined && forEveryAgent === undefined) return;
  keepCopy(paths.data, file);

  const careful = !isGiven(parsed.data.security) && pcAccess === 'careful';
  const writeFolders = careful ? releasedFolders(paths.data) : [];
  const name = trimmed(profile.name) || 'the person';
  const lines = normalizeText(trimmed(forEveryAgent)).split('\n');
  const agreed = lines
    .filter((line) => !captchaLines.includes(line.trim()))
    .join('\n')
    .trim();
  if (agreed) for (const mode of securityModes) appendToGeneral(paths, mode, name, agreed);
  if (careful) {
    const released = writeFolders.length > 0 ? ` Released folders: ${writeFolders.join(', ')}.` : '';
    appendToGeneral(paths, 'trust', name, carefulText + released);
  }

  // The other switches stay unset: written down as Trust AI mode has them, they would stay open in Secure mode.
  const security = parsed.data.security ?? { mode: 'trust', writeFolders, ...(careful && { write: 'chosen' }) };
  const text = `${JSON.stringify({ ...parsed.data, profile, security }, null, 2)}\n`;
  replaceUnchanged(file, before, text, 'Settings changed during security migration.');
  log.info('legacy security settings migrated');
}

function keepCopy(dataDir: string, file: string): void {
  const copy = join(copiesDir(dataDir), 'legacy-security-settings.jsonc');
  mkdirSync(copiesDir(dataDir), { recursive: true, mode: 0o700 });
  if (!existsSync(copy)) copyFileSync(file, copy);
}

function appendToGeneral({ data, resources }: Folders, mode: SecurityMode, name: string, addition: string): void {
  const path = securityTextPath(mode, 'general');
  const file = join(data, path);
  const read = readTextFile(file, { maxBytes: mebibyte });
  if (read.kind === 'problem') throw new Error('Could not read the security general topic.');
  const before = read.kind === 'ok' ? read.text : undefined;
  const base = (before ?? fillName(textAt(join(resources, path)) ?? '', name)).trim();
  if (base.includes(addition)) return;
  const text = `${[base, addition].filter(Boolean).join('\n\n')}\n`;
  replaceUnchanged(file, before, text, 'The security general topic changed during migration.');
}

function replaceUnchanged(file: string, before: string | undefined, text: string, changed: string): void {
  writeFileAtomic(file, text, undefined, () => {
    if (textAt(file) !== before) throw new Error(changed);
  });
}

function textAt(file: string): string | undefined {
  const read = readTextFile(file, { maxBytes: mebibyte });
  return read.kind === 'ok' ? read.text : undefined;
}
