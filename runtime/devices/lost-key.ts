import { systemId } from '../../common/ids.ts';
import { asObject } from '../../common/json.ts';
import { origins } from '../../common/origin.ts';
import { guarded } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';

/** Set by whatever gives this PC a new key in place of a lost one. `known`: other devices knew it by that. */
export const keyWasLost = ['device', 'key-lost'] as const;

const mostNames = 100;

/** What the old key had sealed stays shut, so the person is told once what to enter again. */
export function askAfterLostKey({
  db,
  kv,
  tasks,
  secrets,
  pcs,
  log,
}: Pick<Services, 'db' | 'kv' | 'tasks' | 'secrets' | 'pcs' | 'log'>) {
  if (!kv.has(...keyWasLost)) return;
  const { known } = asObject(kv.get(...keyWasLost));
  const names = [
    ...new Set(secrets.list().flatMap(({ unreadable, group, label }) => (unreadable ? (group?.label ?? label) : []))),
  ];
  const pc = pcs.nameOf() || 'the PC';
  const ask = () => {
    kv.delete(...keyWasLost);
    if (!known && names.length === 0) return;
    tasks.create({
      title: names.length > 0 ? 'Enter your passwords and keys again' : 'Let your other devices join again',
      notes: [names.length > 0 && whatIsLost(names, pc), known && othersJoin(pc)].filter(Boolean).join('\n\n'),
      assigneeKind: 'human',
      assigneeId: pcs.person(),
      createdBy: systemId,
      priority: 1,
      origin: origins.system,
    });
  };
  guarded(log, 'to-do after a lost key not made', () => db.tx(ask));
}

// The to-do is read on all of the person's devices.

function othersJoin(pc: string): string {
  return `Your other devices knew ${pc} by its old key, so each has to join again, in Settings › Devices there. Until then your other PCs go on by themselves.`;
}

function whatIsLost(names: string[], pc: string): string {
  const more = names.length > mostNames ? [`- and ${names.length - mostNames} more`] : [];
  const list = [...names.slice(0, mostNames).map((name) => `- ${name}`), ...more].join('\n');
  return `The system’s key store of ${pc} was reset, so what was saved with its old key can no longer be read. Enter these again, in Settings › Secrets, or sign in again where they are used:\n\n${list}`;
}
