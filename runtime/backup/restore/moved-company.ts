import { humanId, systemId } from '../../../common/ids.ts';
import { origins } from '../../../common/origin.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

/** Set by the restore that brings a company to another PC. */
export const movedHere = ['restore', 'moved-here'] as const;

/** The PC where the company ran may go on with all its work, and neither of the two would know of the other. */
export function askToRetireOldPc({ db, kv, tasks, log }: Pick<Services, 'db' | 'kv' | 'tasks' | 'log'>): void {
  if (!kv.has(...movedHere)) return;
  const ask = () => {
    tasks.create({
      title: 'Retire this company where it ran before',
      notes:
        'It runs on this PC now. Remove it where it came from, or keep it closed there: both would do the same work, and send and pay for everything twice. Your other PCs and your colleagues join it here anew, with the codes in Settings › Devices.',
      assigneeKind: 'human',
      assigneeId: humanId,
      createdBy: systemId,
      priority: 1,
      origin: origins.system,
    });
    kv.delete(...movedHere);
  };
  guarded(log, 'to-do for the old PC not made', () => db.tx(ask));
}
