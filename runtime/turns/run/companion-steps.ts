import { isDirectChat } from '../../../common/chats/direct-pair.ts';
import { isExternalAgentId } from '../../../common/chats/external-ids.ts';
import { isPersonId } from '../../../common/ids.ts';
import { asObject, asText } from '../../../common/json.ts';
import { raceAbort } from '../../../common/race-abort.ts';
import type { Attachment } from '../../../common/records/message.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Engine } from '../../engines/contract/engine.ts';
import type { InputItem } from '../../engines/contract/engine-request.ts';
import { traceAsText, traceCallId } from '../../engines/shared/tool-calls.ts';
import { isPersonLine } from '../../memory/companion/chat-lines.ts';
import type { BeforeTurnInput } from '../../memory/companion/look/wake-text.ts';
import { isNewsFor } from '../../org/agent-texts/unread.ts';
import type { Services } from '../../services.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import type { TurnWork } from '../dispatch/claim-work.ts';
import { linesToRead } from '../route/lines-to-read.ts';
import type { RouteChooser } from '../route/route-chooser.ts';
import { hasPicture, useUpWishes, withCurrentWishes } from '../route/route-plan.ts';
import { followPick } from './follow-pick.ts';
import type { Turn } from './turn.ts';

const maxLines = 200;
const maxNotesChars = 2000;

/**
 * Lets the companion look before the turn, and then routes the turn again if the wishes for it have changed. The
 * wishes are for the agent's own turns: a part's model was asked for with the part.
 */
export async function lookBeforeTurn(services: Services, turn: Turn, routes: RouteChooser): Promise<void> {
  const { signal, work, runId } = turn;
  if (work.split) return;
  const people = colleaguesBehind(services, runId);
  if (people.length > 0 && people.every(isPersonId)) noteColleaguesWords(services, turn);
  if (await followPick(services, turn, routes)) return;
  const look = async () => services.subconscious.beforeTurn(beforeTurnInput(services, turn));
  // It knows what the owner said in private, and what it hears it notes for everybody.
  const mayLook = people.length === 0;
  // A stop ends the look's wait at once, so the turn always learns of a trace that it has to hand back.
  if (mayLook)
    turn.trace = await guardedAsync(services.log, 'the subconscious before the turn failed', look, { runId });
  const plan = withCurrentWishes(services, work, turn.plan);
  if (plan !== turn.plan && !signal.aborted) {
    const route = await raceAbort(signal, routes.choose(plan.request)).catch(() => undefined);
    if (route && !('why' in route)) turn.switchTo(route, plan);
  }
  if (!signal.aborted) useUpWishes(services, turn.plan);
}

/** What two say to each other alone stays between them. */
function noteColleaguesWords({ chats, subconscious, log }: Services, { runId, thread, work }: Turn): void {
  const { agent, conversationId } = work;
  const chat = conversationId ? chats.get(conversationId) : undefined;
  if (!chat || isDirectChat(chat)) return;
  const note = () => subconscious.duringColleagues({ agent, thread, runId, conversationId: chat.id });
  guarded(log, "colleagues' words not noted", note, { runId });
}

/** The companion's notes for an attempt's request. From here on the journal and the ledger hold them. */
export function withTrace(services: Services, turn: Turn, engine: Engine, input: InputItem[]) {
  const { runId } = turn;
  const calls = turn.trace?.calls.map(({ tool, args, output }) => ({ tool, args, output })) ?? [];
  turn.trace = undefined;
  if (calls.length === 0) return { input };
  calls.forEach(({ tool: name, args, output }, index) => {
    const data = { callId: traceCallId(runId, index + 1), summary: `Subconscious: ${name}`, subconscious: true };
    services.runs.item(runId, { kind: 'tool_call', name, data: { ...data, args } });
    services.runs.item(runId, { kind: 'tool_result', name, data: { ...data, ok: true, output } });
  });
  return engine.caps.trace ? { input, trace: { calls } } : { input: [traceAsText(calls), ...input] };
}

/** For a turn whose engine never ran: its notes and pointers wait for the next. */
export function putTraceBack({ subconscious }: Services, { work, thread, trace }: Turn): void {
  if (trace) subconscious.putBack(work.agent.id, thread, trace);
}

function beforeTurnInput(services: Services, { thread, work, signal }: Turn): BeforeTurnInput {
  const { agent, conversationId, taskId } = work;
  const unread = linesToRead(services, work, maxLines).filter((line) => isNewsFor(agent.id, line));
  const said = unread.filter((line) => isPersonLine(line, agent.id));
  const woke = unread.filter((line) => line.authorKind === 'agent' || isExternalAgentId(line.authorId));
  return {
    agent,
    thread,
    conversationId,
    taskId,
    mode: agent.mode,
    said: joined(said.map(({ body, attachments }) => body.trim() || attachmentsText(attachments))),
    woke: joined(woke.map(({ body }) => body)),
    taskText: taskText(services, work),
    vision: unread.some(hasPicture),
    callId: asText(asObject(said.at(-1)?.meta.call).id) || undefined,
    signal,
  };
}

function taskText({ tasks }: Services, { taskId, reason, wakes }: TurnWork): string | undefined {
  const task = taskId ? tasks.repo.get(taskId) : undefined;
  const note = reason === 'message' ? undefined : wakes.findLast((wake) => wake.note)?.note;
  return task && joined([task.title, note ?? '', firstChars(task.notes, maxNotesChars)]);
}

function attachmentsText(attachments: Attachment[]): string {
  return attachments.length > 0 ? `[${attachments.map(({ name, mime }) => `${name} (${mime})`).join(', ')}]` : '';
}

function joined(texts: string[]): string {
  return texts
    .map((text) => text.trim())
    .filter(Boolean)
    .join('\n');
}
