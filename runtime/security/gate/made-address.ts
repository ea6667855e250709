// An outsider's turn opens any page, and reads the agent's notes and the workspace. An address that the agent itself made up
// could carry out what it read there, to whoever wrote the mail. One that somebody outside had named tells nobody anything.
import { isPlainObject } from '../../../common/json.ts';
import type { Services } from '../../services.ts';
import { refTarget } from '../../turns/ledger/context-item.ts';
import type { Entry, EntryCall } from '../../turns/ledger/read-entry.ts';
import { isMailbox } from '../../visibility/colleague-ids.ts';
import { type ColleagueView, threadOfTurn } from '../../visibility/colleague-turn.ts';

/** They show only what those people may read, or what is nobody's. */
const tellsNothing = /^(?:web|browser|chat|call|tasks|agents|models?|modes|library|tools|ui|context|apps)\./;
const fromOutside = /^(?:web\.|browser\.|WebFetch$|WebSearch$)/;
/** Their results say only that they worked. */
const quiet: readonly (string | undefined)[] = ['think', 'write_local', 'delete', 'agents', 'communicate', 'publish'];

export function mayCarryOut(services: Services, view: ColleagueView, address: string): boolean {
  const { id: runId, agentId, splitId, taskId } = view.run;
  const thread = threadOfTurn(services, { runId, split: splitId });
  // Whoever handed on the work, or has folded its context, may have written down what was read.
  const isHandedOn =
    splitId !== undefined || taskId !== undefined || services.ledger.store(agentId, thread).head().folded;
  const entries = services.ledger.entries(agentId, thread);
  if (!isHandedOn && !entries.some((entry) => tellsOfCompany(services, view, entry))) return false;
  const named = address.replace(/^https?:\/\//i, '').replace(/\/$/, '');
  const first = entries.find((entry) => wordsOf(entry).includes(named));
  return first === undefined || !isOutsiders(services, view, first, named);
}

function tellsOfCompany(services: Services, view: ColleagueView, entry: Entry): boolean {
  const { call, kind } = entry;
  if (!call) return kind === 'checkpoint' || isFromAgent(services, entry);
  if (tellsNothing.test(call.name) || fromOutside.test(call.name) || isOfMail(view, call)) return false;
  return !quiet.includes(services.tools.get(call.name)?.category);
}

/** Somebody outside named it, and not the agent in what it asked for. */
function isOutsiders(services: Services, view: ColleagueView, entry: Entry, named: string): boolean {
  const { call, kind } = entry;
  if (!call)
    return view.run.splitId === undefined && ['message', 'file'].includes(kind) && !isFromAgent(services, entry);
  return !textOf(call.args).includes(named) && (fromOutside.test(call.name) || isOfMail(view, call));
}

/** The new mail itself. A search by other words finds what others wrote. */
function isOfMail({ people }: ColleagueView, { name, args }: EntryCall): boolean {
  const [, tool] = people.filter(isMailbox).map((id) => name.split(`${id.replace(':', '.')}.`))[0] ?? [];
  return tool === 'read' || (tool === 'search' && args.unread === true && args.query === undefined);
}

function isFromAgent({ chats }: Services, entry: Entry): boolean {
  return chats.message(refTarget(entry, 'msg') ?? '')?.authorKind === 'agent';
}

function wordsOf({ text, call }: Entry): string {
  return call ? `${textOf(call.args)}\n${call.output}` : text;
}

function textOf(value: unknown): string {
  if (Array.isArray(value) || isPlainObject(value)) return Object.values(value).map(textOf).join('\n');
  return String(value ?? '');
}
