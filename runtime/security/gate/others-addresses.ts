// A site learns whatever stands in the address that is opened there, and which of its links it is. So in a turn for somebody
// outside the owner is asked: for a mail about each site, for others once the turn has read something inside.
import { basename } from 'node:path';
import { isPlainObject } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { rulesOfShown, type Shows } from '../../tools/tool-definition.ts';
import { refTarget } from '../../turns/ledger/context-item.ts';
import type { Entry, EntryCall } from '../../turns/ledger/read-entry.ts';
import { isMailSender, isOutsider } from '../../visibility/colleague-ids.ts';
import type { ColleagueTurnNeeds } from '../../visibility/colleague-turn.ts';
import { type ColleagueView, colleagueView, threadOfTurn } from '../../visibility/colleague-turn.ts';
import type { StepOfRun } from './gate-request.ts';
import { seesStoredFile } from './hidden-files.ts';
import { showsOf } from './known-links.ts';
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

/** What is to be said of the address that the step opens; nothing where it may be opened without a question. */
export function openedAddress(
  services: ColleagueTurnNeeds & Pick<Services, 'paths' | 'files' | 'ledger' | 'tools'>,
  { address, runId }: StepOfRun,
): OpenedAddress | undefined {
  const view = address ? colleagueView(services, runId) : undefined;
  if (!address || !view?.standing.some(isOutsider) || isAddressNamed(services, runId, address)) return undefined;
  const { entries, tells, last } = readInside(services, view);
  if (tells.length === 0 && !view.people.some(isMailSender)) return undefined;
  const named = address.replace(/^https?:\/\//i, '').replace(/\/$/, '');
  const first = entries.find(({ text, call }) => (call ? allTextIn(call.args) + call.output : text).includes(named));
  return { tells, last, isLink: first !== undefined && isOutsiders(services, view, first, named) };
}

/** What the turn has read inside, in a few words for each, and where in its context the last of that stands. */
export function readInside(
  services: Pick<Services, 'paths' | 'files' | 'runs' | 'chats' | 'ledger' | 'tools'>,
  view: ColleagueView,
) {
  const { id: runId, agentId, splitId, taskId } = view.run;
  const thread = threadOfTurn(services, { runId, split: splitId });
  const entries = services.ledger.entries(agentId, thread);
  const found = entries.map((one) => ({ id: one.itemId, tells: readIn(services, view, one) }));
  const tells = [
    // Whoever handed on the work or folded its context may have written down what was read.
    ...(splitId || taskId ? ['what it was given to do this'] : []),
    ...(services.ledger.store(agentId, thread).head().folded ? ['what it has read before'] : []),
    ...found.flatMap((one) => one.tells),
  ];
  const last = found.findLast((one) => one.tells.length > 0)?.id ?? 'nothing';
  return { entries, tells: [...new Set(tells)], last };
}

/** An open page notices where the pointer goes, and which tab comes forward: the turn could spell out there what it has read. */
export function mayTellPage({ services, runId }: Pick<ToolContext, 'services' | 'runId'>): boolean {
  const view = colleagueView(services, runId);
  return view?.standing.some(isOutsider) === true && readInside(services, view).tells.length > 0;
}

export function learnedText(who: string, tells: readonly string[]): string | undefined {
  return tells.length > 0 ? `${who} could learn: ${firstChars(tells.join(', '), maxLearned)}.` : undefined;
}

function readIn(
  services: Pick<Services, 'paths' | 'files' | 'chats' | 'tools'>,
  view: ColleagueView,
  entry: Entry,
): string[] {
  const { call, kind } = entry;
  if (!call) {
    if (kind === 'checkpoint') return ['its own notes'];
    return lineOf(services, entry)?.authorKind === 'agent' ? ['what other agents said'] : [];
  }
  if (!rulesOfShown(shownBy(services, view, call)).owners) return [];
  const files = filesRead(call);
  if (files.length === 0) return [learnedName(entry)];
  return files.flatMap((path) => (seesStoredFile(services, view, path) ? [] : basename(path)));
}

/** Somebody outside named it, and not the agent in what it asked for. */
function isOutsiders(
  services: Pick<Services, 'chats' | 'tools'>,
  view: ColleagueView,
  entry: Entry,
  named: string,
): boolean {
  const { call } = entry;
  if (!call) return (lineOf(services, entry)?.authorKind ?? 'agent') !== 'agent';
  return !allTextIn(call.args).includes(named) && rulesOfShown(shownBy(services, view, call)).byOutsiders;
}

export function lineOf({ chats }: Pick<Services, 'chats'>, entry: Entry) {
  return chats.message(refTarget(entry, 'msg') ?? '');
}

export function shownBy({ tools }: Pick<Services, 'tools'>, { people }: ColleagueView, call: EntryCall): Shows {
  const tool = tools.get(call.name);
  return (tool ? showsOf(tool, call.args, people) : call.shows) ?? 'inside';
}

export function allTextIn(value: unknown): string {
  if (Array.isArray(value) || isPlainObject(value)) return Object.values(value).map(allTextIn).join('\n');
  return String(value ?? '');
}
