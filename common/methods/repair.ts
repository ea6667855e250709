import { is } from '../fields/is.ts';
import type { ReleaseList, RepairState } from '../records/repair-state.ts';
import { type Ok, reading, repeatable } from './method.ts';

const nullableText = (about: string) =>
  is
    .field<string | null>({ type: ['string', 'null'] }, (params, key) => (params[key] ?? null) as string | null)
    .about(about);

interface WrittenFile {
  path: string;
  bytes: number;
}

/** All but the state and the diagnostics work only while the company does not start. */
export const repairMethods = {
  'repair.state': reading<RepairState>().takes('Why the company does not start, if so, and what can be done.'),
  'repair.retry': repeatable().takes('Starts the company again.'),
  'repair.restore': repeatable<Ok & { kept: string }>().takes('Puts the data file from before an update back.', {
    id: nullableText('One of the copies that repair.state lists.'),
  }),
  'repair.restoreBackup': repeatable().takes('Puts a whole backup in place of the company.', {
    path: is.text(4096).about('One of the companyBackups that repair.state lists.'),
  }),
  'repair.chooseWorkspace': repeatable().takes('Says where the missing folder of the agents is now.', {
    folder: nullableText('A folder of this PC that exists. Null for an empty one where it was.'),
  }),
  'repair.releases': reading<ReleaseList>().takes('A page of the published versions.', { page: is.number() }),
  'repair.download': repeatable<{ direct: boolean }>().takes("Opens a version in the person's browser.", {
    version: nullableText('Null for the list of releases.'),
    asset: is.boolean.about('The installer itself, not its page.'),
  }),
  'repair.openWithNewKey': repeatable().takes('Opens the company as a new device, as the key of this PC is lost.'),
  'repair.startFresh': repeatable().takes('Sets the data folder aside and opens an empty company.', {
    folder: is.text(4096).about('The data folder, as repair.state names it.'),
  }),
  'repair.exportData': repeatable<WrittenFile & { unread: number }>().takes(
    'Saves the data folder as a ZIP file in Downloads, and says how many files could not be read whole.',
  ),
  'repair.diagnostics': reading<WrittenFile>().takes('Writes what a helper needs to know, without secrets.'),
};
