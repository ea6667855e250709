// A site learns whatever stands in the address that is opened there, and which of its links it is. So in a turn for somebody
// outside the owner is asked: for a mail about each site, for others once the turn has read something inside.
import { basename } from 'node:path';
import { isPlainObject } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import type { Shows, ToolCategory } from '../../tools/tool-definition.ts';
import { refTarget } from '../../turns/ledger/context-item.ts';
import type { Entry, EntryCall } from '../../turns/ledger/read-entry.ts';
import { isMailbox, isOutsider } from '../../visibility/colleague-ids.ts';
import { type ColleagueView, threadOfTurn } from '../../visibility/colleague-turn.ts';
import type { StepFacts } from './gate-request.ts';
import { seesStoredFile } from './hidden-from-colleagues.ts';
import { filesRead, learnedName } from './learned-name.ts';
import { isAddressNamed } from './named-to-owner.ts';

export interface OpenedAddress {
  /** What the turn has read inside, and the site could learn from the address. */
  tells: readonly string[];
  /** The last of that, in the turn's context. */
  last: string;
  /** It stands on a page or in a letter. Another one is a text that the agent wrote. */
  isLink: boolean;
}

const maxLearned = 300;
/** Their results say only that they worked. */
const quiet: readonly (ToolCategory | undefined)[] = [
  'think',
  'write_local',
  'delete',
  'agents',
  'communicate',
  'publish',
];

/** What is to be said of the address that the step opens; nothing where it may be opened without a question. */
export function openedAddress(
  services: Services,
  view: ColleagueView | undefined,
  { address }: Pick<StepFacts, 'address'>,
): OpenedAddress | undefined {
  if (!address || !view?.standing.some(isOutsider)) return undefined;
  if (isAddressNamed(services, view.run.id, address)) return undefined;
  const entries = entriesOf(services, view);
  const tells = readInside(services, view, entries);
  if (tells.length === 0 && !view.people.some(isMailbox)) return undefined;
  const named = address.replace(/^https?:\/\//i, '').replace(/\/$/, '');
  const first = entries.find(({ text, call }) => (call ? textOf(call.args) + call.output : text).includes(named));
  const last = entries.findLast((one) => readIn(services, view, one).length > 0)?.itemId ?? 'nothing';
  return { tells, last, isLink: first !== undefined && isOutsiders(services, view, first, named) };
}

/** What the turn has read inside, in a few words for each. */
export function readInside(services: Services, view: ColleagueView, entries = entriesOf(services, view)): string[] {
  return [...new Set([...handedOn(services, view), ...entries.flatMap((one) => readIn(services, view, one))])];
}

export function learnedText(who: string, tells: readonly string[]): string | undefined {
  return tells.length > 0 ? `${who} could learn: ${firstChars(tells.join(', '), maxLearned)}.` : undefined;
}

/** Whether an "Always" is offered for such an address, and opens it. */
export function mayOpenForGood({ tells, isLink }: OpenedAddress): boolean {
  return isLink && tells.length === 0;
}

function entriesOf(services: Services, view: ColleagueView): Entry[] {
  return services.ledger.entries(view.run.agentId, threadOf(services, view));
}

function threadOf(services: Services, { run }: ColleagueView): string {
  return threadOfTurn(services, { runId: run.id, split: run.splitId });
}

/** Whoever handed on the work or folded its context may have written down what was read. */
function handedOn(services: Services, view: ColleagueView): string[] {
  const { agentId, splitId, taskId } = view.run;
  const { folded } = services.ledger.store(agentId, threadOf(services, view)).head();
  return [
    ...(splitId || taskId ? ['what it was given to do this'] : []),
    ...(folded ? ['what it has read before'] : []),
  ];
}

function readIn(services: Services, view: ColleagueView, entry: Entry): string[] {
  const { call, kind } = entry;
  if (!call) {
    if (kind === 'checkpoint') return ['its own notes'];
    return lineOf(services, entry)?.authorKind === 'agent' ? ['what other agents said'] : [];
  }
  if (['theirs', 'outside'].includes(showsOf(services, view, call) ?? '')) return [];
  const files = filesRead(call);
  if (files.length === 0) return [learnedName(entry)];
  return files.flatMap((path) => (seesStoredFile(services, view, path) ? [] : basename(path)));
}

/** Somebody outside named it, and not the agent in what it asked for. */
function isOutsiders(services: Services, view: ColleagueView, entry: Entry, named: string): boolean {
  const { call } = entry;
  if (call)
    return !textOf(call.args).includes(named) && ['outside', 'letters'].includes(showsOf(services, view, call) ?? '');
  const line = lineOf(services, entry);
  return line !== undefined && line.authorKind !== 'agent';
}

function lineOf({ chats }: Services, entry: Entry) {
  return chats.message(refTarget(entry, 'msg') ?? '');
}

function showsOf({ tools }: Services, { people }: ColleagueView, call: EntryCall): Shows | undefined {
  const tool = tools.get(call.name);
  if (!tool) return call.shows;
  const shows = typeof tool.shows === 'function' ? tool.shows(call.args, people) : tool.shows;
  return shows ?? (quiet.includes(tool.category) ? 'theirs' : undefined);
}

function textOf(value: unknown): string {
  if (Array.isArray(value) || isPlainObject(value)) return Object.values(value).map(textOf).join('\n');
  return String(value ?? '');
}
