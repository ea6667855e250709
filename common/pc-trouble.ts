import { systemErrorCode } from './errors.ts';

/** What a computer lacks or refuses, whatever a step wanted of it: what is wrong, and what the person can do about it. */
const troubles = {
  disk_full: ['The disk is full.', 'Free some space'],
  disk_read_only: ['The disk is read-only.', 'Make it writable'],
  disk_failed: ['The disk reports errors.', 'Check that it is connected and well'],
  no_rights: [
    'Your user account may not read and change the data.',
    'Give it the right, or use the account that has it',
  ],
  data_locked: ['Another program has the data open.', 'Close it'],
  workspace_missing: ['Your agents’ folder is missing.', 'Connect its disk or choose it'],
  too_many_files: ['Too many files are open on this PC.', 'Close some programs'],
  out_of_memory: ['This PC has no memory left.', 'Close some programs'],
  port_taken: ['Another program uses this port.', 'Close it or choose another port'],
} as const;

export type PcTrouble = keyof typeof troubles;

const byCode: Record<string, PcTrouble> = {
  ENOSPC: 'disk_full',
  EDQUOT: 'disk_full',
  SQLITE_FULL: 'disk_full',
  EROFS: 'disk_read_only',
  EIO: 'disk_failed',
  EACCES: 'no_rights',
  EPERM: 'no_rights',
  SQLITE_BUSY: 'data_locked',
  SQLITE_LOCKED: 'data_locked',
  SQLITE_IOERR: 'disk_failed',
  SQLITE_IOERR_NOMEM: 'out_of_memory',
  EMFILE: 'too_many_files',
  ENFILE: 'too_many_files',
  ENOMEM: 'out_of_memory',
  EADDRINUSE: 'port_taken',
};

export function pcTroubleBehind(failure: unknown): PcTrouble | undefined {
  const code = systemErrorCode(failure) ?? '';
  // SQLite puts the step that failed behind, as in SQLITE_IOERR_WRITE.
  return byCode[code] ?? byCode[/^SQLITE_[A-Z]+/.exec(code)?.[0] ?? ''];
}

export function pcTroubleText(trouble: PcTrouble, next = 'try again'): string {
  const [wrong, help] = troubles[trouble];
  return `${wrong} ${help}, then ${next}.`;
}
