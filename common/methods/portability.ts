import { is } from '../fields/is.ts';
import type { BackupMade } from '../records/company-backup.ts';
import type { StoredFile } from '../records/stored-file.ts';
import { method, type Ok, repeatable } from './method.ts';

const path = is.text(4096);

export interface ExportedAgent extends StoredFile {
  /** What did not fit in, or could not be read. */
  note?: string;
}

export const portabilityMethods = {
  'agents.export': method<ExportedAgent>().takesOnly(
    'Writes an agent with its instructions, texts and notes into one stored file, which holds no secret.',
    {
      id: is.id,
      includeKnowledge: is.boolean.maybe(),
      includeLines: is.boolean.maybe().about('What the owner has told the agent alone.'),
    },
  ),
  'system.backup': method<BackupMade>().takesOnly(
    "Copies the company into a new folder, from which it can be restored. Of the workspace, whose folder is the answer's leftOut, only the skills are in it. Stored files of the owner's other PCs are copied here first; `lacks` counts those that could not be.",
    { dir: path.maybe().about('An absolute path: an empty folder, or one that does not exist yet.') },
  ),
  'system.restore': repeatable<Ok & { restartRequired: true }>().takesOnly(
    'Replaces the company by a backup at the next start.',
    {
      path: path.about(
        "The absolute path of the backup's folder or of its manifest.json, or of a before-restore folder of the company.",
      ),
      whole: is.boolean
        .maybe()
        .about(
          "The backup's chats, tasks, agents and files become the latest on the owner's other PCs, too. Else what changed since returns from them.",
        ),
    },
  ),
  'system.deleteReplaced': repeatable().takesOnly('Deletes the data that a restore has replaced.', {
    path: path.about('The absolute path of a before-restore folder of the company.'),
  }),
  'system.cancelRestore': repeatable().takesOnly('Gives up the restore that waits for a restart.'),
};
