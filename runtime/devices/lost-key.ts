import { systemId } from '../../common/ids.ts';
import { origins } from '../../common/origin.ts';
import { guarded } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';

/** Set by whatever gives this PC a new key in place of a lost one. */
export const keyWasLost = ['device', 'key-lost'] as const;

/** Who knew this PC by its old key, so that it has to be linked anew. */
export interface LostKey {
  /** Phones and browsers. */
  known: boolean;
  /** Other PCs of its person. */
  hadPcs?: boolean;
  /** PCs of colleagues, who work for this company. */
  hadColleagues?: boolean;
  /** PCs of the company that its person works for. */
  hadEmployer?: boolean;
  /** Its agents are with it again once it has joined its person's other PCs. */
  agentsStay?: boolean;
}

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
  const { known, hadPcs, hadColleagues, hadEmployer, agentsStay } = kv.get<LostKey>(...keyWasLost) ?? { known: false };
  const names = [
    ...new Set(secrets.list().flatMap(({ unreadable, group, label }) => (unreadable ? (group?.label ?? label) : []))),
  ];
  const pc = pcs.nameOf() || 'the PC';
  const ask = () => {
    kv.delete(...keyWasLost);
    const todos: [title: string, notes: string | false | undefined][] = [
      [`Let ${pc} join your other PCs again`, hadPcs && joinPcs(pc, agentsStay === true)],
      [`Let ${pc} join the company again`, hadEmployer && joinCompany(pc)],
      ['Enter your passwords and keys again', names.length > 0 && whatIsLost(names, pc, hadPcs === true)],
      // They are linked with the owner's other PCs, too.
      ['Let your colleagues’ PCs join again', hadColleagues && !hadPcs && colleaguesJoin(pc)],
      ['Let your other devices join again', known && othersJoin(pc)],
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

function joinPcs(pc: string, agentsStay: boolean): string {
  const agents = agentsStay ? `its agents are with ${pc} again` : 'its agents then go on at one of your PCs';
  return `Your other PCs knew ${pc} by its old key. On one of them, look up the code in Settings › Devices, and enter it in Settings › Devices on ${pc}: what they have comes back from there, passwords too. Then remove the old ${pc} in that list, which stays offline: ${agents}.`;
}

function joinCompany(pc: string): string {
  return `The company that you work for knew ${pc} by its old key. Ask there for the Company ID, and enter it in Settings › Devices on ${pc}.`;
}

/** Their PCs take it for another company. */
function colleaguesJoin(pc: string): string {
  return `The PCs of your colleagues knew ${pc} by its old key. Give your colleagues the Company ID that Settings › Devices shows on ${pc}: each adds a company in the menu at their picture, and enters it there.`;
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
