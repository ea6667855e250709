import type { RepairCode, RepairProblem } from '../../../../common/records/repair-state.ts';
import { byteSizeText } from '../../../../common/sizes.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { pcText } from '../../foundation/pc-text.ts';

interface RepairTexts {
  title: string;
  body: string[];
  /** For who wants to know more; the failure's own words stand with it. */
  more?: string[];
}

const keyringNote =
  'If you’ve used Tamsel before, unlock the same keyring you used with it. For a new setup, enable GNOME Keyring or KWallet in your desktop session.';
const nothingLost = 'Nothing was deleted.';

interface Around {
  usableCopies: number;
  triesAgain?: boolean;
  onLinux: boolean;
}

export function repairTexts(problem: RepairProblem, { usableCopies, triesAgain, onLinux }: Around): RepairTexts {
  const keyring = onLinux ? [keyringNote] : [];
  const copies = usableCopies > 0 ? ['You can also go back to a copy from before an update.'] : [];
  switch (problem.code) {
    case 'keyring_unavailable':
      return {
        title: 'Tamsel can’t reach your keyring',
        body: ['The system’s keyring holds the key to your data, and it does not answer.', ...keyring],
        more: ['Your data is as it was. Without its key, passwords and sign-ins in it cannot be read.'],
      };
    case 'keyring_locked':
      return {
        title: 'Your keyring is locked',
        body: ['The system’s keyring holds the key to your data. Unlock it, then try again.', ...keyring],
        more: ['Your data is as it was. Without its key, passwords and sign-ins in it cannot be read.'],
      };
    case 'device_key_unavailable':
      return {
        title: pcText('This PC’s key can’t be read'),
        body: [pcText('Your data is here, but the key by which your other devices know this PC does not open.')],
        more: [
          pcText(
            'The key is bound to this PC and to your user account. It stays shut when the data came from another PC, or when the system’s key store was reset.',
          ),
        ],
      };
    case 'disk_full':
      return {
        title: 'The disk is full',
        body: [`${neededRoom(problem)} Delete or move some files, then try again. Your data stays as it is.`],
        more: [],
      };
    case 'disk_read_only':
      return {
        title: 'The disk is read-only',
        body: ['Tamsel cannot write to your data. Make its disk writable, then try again. Your data stays as it is.'],
        more: [],
      };
    case 'disk_failed':
      return {
        title: 'The disk reports errors',
        body: ['Your data cannot be read from it now. Check that the disk is connected, then try again.'],
        more: ['When this stays so, the disk may be failing: export your data while it still answers.'],
      };
    case 'no_rights':
      return {
        title: 'Tamsel may not open your data',
        body: [
          'Your user account has no right to change the files of this company. Give it the right, then try again.',
        ],
        more: [],
      };
    case 'data_locked':
      return {
        title: 'Another program has your data open',
        body: ['Close that program, then try again.'],
        more: [],
      };
    case 'workspace_missing':
      return {
        title: 'Your agents’ folder is missing',
        body: [problem.detail ?? 'Connect its disk or choose it.'],
        more: ['Where it is a link, what it leads to is missing. An empty one will do if the files are gone for good.'],
      };
    case 'data_unreadable':
      return { title: 'Your data can’t be read', body: [`The data file is damaged. ${nothingLost}`, ...copies] };
    case 'schema_newer':
      return {
        title: 'Your data needs a newer Tamsel',
        body: ['A newer version has saved this data. Install that version, or a later one, to go on.'],
      };
    case 'migration_failed':
      return {
        title: 'Your data could not be updated',
        body: [`This version of Tamsel could not take over your data. ${nothingLost}`, ...copies],
      };
    case 'backup_failed':
      return {
        title: 'Your data could not be copied',
        body: ['Before an update Tamsel copies your data. The disk may be full: make some room, then try again.'],
      };
    case 'crash_loop':
      return {
        title: 'Tamsel doesn’t start',
        body: [
          `It stopped ${problem.attempts ? countOf(problem.attempts, 'time') : 'several times'} in a row.${triesAgain ? ' It tries again by itself in a few minutes.' : ''}`,
          ...copies,
        ],
      };
  }
}

function neededRoom({ room }: RepairProblem): string {
  if (!room) return 'Tamsel needs room to open your data.';
  const [needed, free] = [room.needed, room.free].map(byteSizeText);
  return `Before an update Tamsel copies your data. That needs ${needed}, and ${free} are free.`;
}

const stillSo: Record<RepairCode, string> = {
  keyring_unavailable: 'The keyring does not answer.',
  keyring_locked: 'The keyring is locked.',
  device_key_unavailable: pcText('The key of this PC does not open.'),
  disk_full: 'The disk is full.',
  disk_read_only: 'The disk is read-only.',
  disk_failed: 'The disk reports errors.',
  no_rights: 'It has no right to open the data.',
  data_locked: 'Another program has the data open.',
  workspace_missing: 'The folder is still missing.',
  data_unreadable: 'The data file is damaged.',
  schema_newer: 'The data needs a newer version.',
  migration_failed: 'The data could not be updated.',
  backup_failed: 'The data could not be copied.',
  crash_loop: 'It stopped again.',
};

export function stillShutText({ code }: Pick<RepairProblem, 'code'>): string {
  return `Tamsel still can’t start. ${stillSo[code] ?? ''}`.trim();
}
