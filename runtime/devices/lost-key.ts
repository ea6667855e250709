import { systemId } from '../../common/ids.ts';
import { asObject } from '../../common/json.ts';
import { origins } from '../../common/origin.ts';
import { guarded } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';

/** Set by whatever gives this PC a new key in place of a lost one. `hadPcs`: other PCs knew it by that; `known`: phones or browsers. */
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
  const { known, hadPcs } = asObject(kv.get(...keyWasLost));
  const names = [
    ...new Set(secrets.list().flatMap(({ unreadable, group, label }) => (unreadable ? (group?.label ?? label) : []))),
  ];
  const pc = pcs.nameOf() || 'the PC';
  const ask = () => {
    kv.delete(...keyWasLost);
    const todos: [title: string, notes: string | false][] = [
      [`Let ${pc} join your other PCs again`, hadPcs === true && joinPcs(pc)],
      ['Enter your passwords and keys again', names.length > 0 && whatIsLost(names, pc, hadPcs === true)],
      ['Let your other devices join again', known === true && othersJoin(pc)],
    ];
    const left = todos.filter(([, notes]) => notes);
    const [first] = left;
    if (!first) return;
    tasks.create({
      title: first[0],
      notes: left.map(([, notes]) => notes).join('\n\n'),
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

function joinPcs(pc: string): string {
  return `Your other PCs knew ${pc} by its old key. On one of them, look up the code in Settings › Devices, and enter it in Settings › Devices on ${pc}: what they have comes back from there, passwords too. Then remove the old ${pc} in that list, which stays offline: its agents go on at once.`;
}

function othersJoin(pc: string): string {
  return `Phones and browsers that were linked with ${pc} join again with the codes in its Settings › Devices.`;
}

function whatIsLost(names: string[], pc: string, comesBack: boolean): string {
  const more = names.length > mostNames ? [`- and ${names.length - mostNames} more`] : [];
  const list = [...names.slice(0, mostNames).map((name) => `- ${name}`), ...more].join('\n');
  const what = comesBack ? 'Enter again what is still missing then' : 'Enter these again';
  return `The system’s key store of ${pc} was reset, so what was saved with its old key can no longer be read. ${what}, in Settings › Secrets, or sign in again where they are used:\n\n${list}`;
}
