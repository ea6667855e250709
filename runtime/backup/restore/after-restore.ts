import { systemId } from '../../../common/ids.ts';
import { origins } from '../../../common/origin.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { LostRows } from '../database-program.ts';
import { lostRows, lostWords } from './lost-rows.ts';

/** Set by the restore that brings a company to another PC. */
export const movedHere = ['restore', 'moved-here'] as const;
/** Set by a restore in place of damaged data, which could not tell who had lost access since the backup. */
export const accessOfThen = ['restore', 'access-of-then'] as const;

const todos: {
  mark: readonly [ns: string, key: string];
  title: string;
  /** `pc`: this one's name, as the to-do is read on all of the person's devices. */
  notes: string | ((mark: unknown, pc: string) => string);
}[] = [
  {
    mark: movedHere,
    // The PC where the company ran may go on with all its work, and neither of the two would know of the other.
    title: 'Retire this company where it ran before',
    notes: (_, pc) =>
      `It runs on ${pc} now. Remove it where it came from, or keep it closed there: both would do the same work, and send and pay for everything twice. If another PC of yours still has it, let ${pc} join there, with the codes in Settings › Devices: what is newer there comes along. Otherwise your colleagues join ${pc} anew.`,
  },
  {
    mark: accessOfThen,
    title: 'Check who may use this company',
    notes:
      'Its data was damaged, so a backup is in place. Whoever you removed since that backup may have access again: look through the people and Settings › Devices, and remove them once more. What agents may do in Settings › Security can be as it was then, too.',
  },
  {
    mark: lostRows,
    title: 'Look what is missing: some data was damaged',
    notes: (lost) =>
      `Part of the data file could not be read any more, and the rest was saved. Lost: ${lostWords(lost as LostRows)}. What your other PCs have of it comes back from them. A backup may have it too: Settings › About restores one, in place of everything here.`,
  },
];

/** What a restore leaves to the person. */
export function askAfterRestore({
  db,
  kv,
  tasks,
  pcs,
  log,
}: Pick<Services, 'db' | 'kv' | 'tasks' | 'pcs' | 'log'>): void {
  const pc = pcs.nameOf() || 'the PC';
  for (const { mark, title, notes } of todos) {
    if (!kv.has(...mark)) continue;
    const ask = () => {
      tasks.create({
        title,
        notes: typeof notes === 'string' ? notes : notes(kv.get(...mark), pc),
        assigneeKind: 'human',
        assigneeId: pcs.person(),
        createdBy: systemId,
        priority: 1,
        origin: origins.system,
      });
      kv.delete(...mark);
    };
    guarded(log, 'to-do after the restore not made', () => db.tx(ask));
  }
}
