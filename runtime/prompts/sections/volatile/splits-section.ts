import { trimmed } from '../../../../common/json.ts';
import type { LiveActivity } from '../../../../common/records/activity.ts';
import type { SplitPartView } from '../../../../common/records/split.ts';
import { brief, countOf, cutText, firstLine } from '../../../../common/text/cut-text.ts';
import { temperatureText } from '../../../../common/text/temperature-text.ts';
import { dotted, quoted } from '../../../../common/text/wording.ts';
import { lookUp } from '../../../org/agent-texts/look-up.ts';
import type { Services } from '../../../services.ts';
import { lacksMeans } from '../../../splits/parts/part-texts.ts';
import { homeOfGroup } from '../../../splits/picked-model.ts';
import type { ActiveGroup } from '../../../splits/split-call.ts';
import { toOriginPrefix } from '../../../splits/split-limits.ts';
import { callSummary } from '../../../splits/step-lines.ts';
import { answerOf } from '../../../splits/texts/part-answer.ts';
import { chatTitleOf } from '../../../visibility/chat-title-of.ts';
import type { PromptRequest } from '../prompt.ts';

const groupsShown = 3;
const shownWhole = 12;
const shownOfMany = 24;
const maxLineChars = 640;
const lastSteps = 3;

const closing =
  'Their notes reach me as they come; each part comes back to me on its own as soon as it ends – its last words and what it did. agents.split_tell talks to them, agents.split_results {steps} shows more of what one does.';

/** Without those for a model at home, unless this one is, too. */
export function groupsAtWork(services: Services, request: PromptRequest): ActiveGroup[] {
  const { agent, thread } = request;
  const all = services.splits.activeOn(agent.id, thread);
  return all.filter((group) => !isApart(services, request, group)).slice(0, groupsShown);
}

function isApart(services: Services, { reader }: PromptRequest, group: ActiveGroup): boolean {
  const origin = homeOfGroup(services, group) && services.runs.get(group.parentRunId);
  return Boolean(origin && !reader.seesRun(origin));
}

/** The person may want them to stop, and says so to whichever model answers. */
function apartText(services: Services, request: PromptRequest): string | undefined {
  const all = services.splits.activeOn(request.agent.id, request.thread);
  const apart = all.filter((group) => isApart(services, request, group)).length;
  if (apart === 0) return undefined;
  return `${countOf(apart, 'group')} of parts at work for a model at home, and for no other to read. agents.split_tell {"to": "all", "stop": true} ends all my groups, also there.`;
}

/** The parts that work for an agent while it goes on by itself. */
export function splitsSection(services: Services, request: PromptRequest): string {
  const { agent, thread, conversationId } = request;
  const groups = groupsAtWork(services, request);
  const apart = apartText(services, request);
  if (groups.length === 0) return apart ? `## My parts\n${apart}` : '';
  const live = lookUp(services, () => services.turns.activity()) ?? [];
  const lines = groups.flatMap((group) => {
    const [view] = services.splits.list({ groupId: group.id, limit: 1 });
    const where = group.thread === thread ? '' : placeOf(services, group, agent.id, conversationId);
    return [
      `Group ${group.id} ${quoted(group.goal, 120)}${where} – ${summaryOf(group)}:`,
      ...partLinesOf(services, view?.splits ?? [], live),
    ];
  });
  return ['## My parts', ...lines, ...(apart ? [apart] : []), closing].join('\n');
}

function placeOf(services: Services, group: ActiveGroup, agentId: string, here?: string): string {
  const { conversationId } = group;
  if (!conversationId) return ' (split outside a chat)';
  if (conversationId === here) return '';
  const title = lookUp(services, () =>
    services.chats.get(conversationId) ? chatTitleOf(services, conversationId, agentId) || 'Untitled chat' : undefined,
  );
  return ` (split in ${quoted(title ?? 'another chat', 80)})`;
}

function summaryOf({ status, parts, done, running, waiting, ended }: ActiveGroup): string {
  if (status === 'pending') return `${parts} parts, not started yet (they start when the turn that split them ends)`;
  const more = [waiting > 0 && `, ${waiting} not started yet`, ended > 0 && `, ${ended} did not finish`];
  return `${done} of ${parts} done, ${running} running${more.filter(Boolean).join('')}`;
}

/** Of a large group only the parts that work or went wrong; the others are counted. */
function partLinesOf(services: Services, parts: readonly SplitPartView[], live: readonly LiveActivity[]): string[] {
  const kinds = new Map(parts.map((part) => [part, kindOf(part)]));
  const ofKind = (kind: string) => parts.filter((part) => kinds.get(part) === kind);
  const few = [...ofKind('working'), ...ofKind('did not finish')].slice(0, shownOfMany).sort((a, b) => a.idx - b.idx);
  const shown = parts.length > shownWhole ? few : parts;
  const folded = new Map<string, number>();
  for (const [part, kind] of kinds) if (!shown.includes(part)) folded.set(kind, (folded.get(kind) ?? 0) + 1);
  const counts = Array.from(folded, ([kind, count]) => `${count} ${kind}`).join(', ');
  const more = `- ${parts.length - shown.length} more: ${counts} – agents.split_results {"groupId", "idx"} shows one.`;
  return [...shown.map((part) => partLine(services, part, live)), ...(counts ? [more] : [])];
}

function kindOf({ status }: SplitPartView): string {
  if (status === 'running') return 'working';
  if (status === 'done') return 'done';
  return status === 'pending' || status === 'queued' ? 'not started yet' : 'did not finish';
}

function partLine(services: Services, part: SplitPartView, live: readonly LiveActivity[]): string {
  const turn = live.find(({ split }) => split?.id === part.id);
  const steps = lookUp(services, () => stepFacts(services, part)) ?? [];
  return cutText(
    `- #${part.idx} ${brief(part.title, 80)} – ${dotted([stateWords(part), modelFacts(part, turn), ...steps])}`,
    maxLineChars,
  );
}

function stateWords(part: SplitPartView): string {
  const { status, after, error } = part;
  if (status === 'running') return 'working';
  if (status === 'pending')
    return after.length > 0 ? `waits for ${after.map((idx) => `#${idx}`).join(', ')}` : 'not started yet';
  if (status === 'queued') return `waiting to start${lacksMeans(part) ? ` (${brief(error ?? '', 160)})` : ''}`;
  return status === 'done' || !error ? status : `${status} (${brief(error, 80)})`;
}

function modelFacts({ run, model, effort, temperature }: SplitPartView, turn: LiveActivity | undefined): string {
  const own = { model: run?.model ?? model, effort: run?.effort ?? effort, temperature };
  const facts = turn?.model ? { ...turn, model: turn.modelName ?? turn.model } : own;
  return dotted([
    facts.model,
    facts.effort,
    facts.temperature !== undefined && `temperature ${temperatureText(facts.temperature)}`,
  ]);
}

function stepFacts({ runs }: Services, { status, run }: SplitPartView): string[] {
  if (!run || (status !== 'running' && status !== 'done')) return [];
  if (status === 'done') {
    const result = firstLine(answerOf(runs.items(run.id, { kinds: ['note'] })) ?? '');
    return result ? [`result: ${brief(result, 140)}`] : [];
  }
  const calls = runs.items(run.id, { kinds: ['tool_call'], brief: true });
  const [told, others] = [true, false].map((isTold) =>
    calls.filter(({ name }) => (name === 'agents.split_tell') === isTold),
  );
  const steps = (others ?? []).slice(-lastSteps).map((call) => {
    const summary = brief(callSummary(call, run.engine), 80);
    return summary ? `${call.name} ${summary}` : (call.name ?? '');
  });
  const word = trimmed(told?.at(-1)?.data.summary);
  return [
    ...(steps.length > 0 ? [`last steps: ${steps.join(' → ')}`] : []),
    ...(word.startsWith(toOriginPrefix) ? [`told me: ${quoted(word.slice(toOriginPrefix.length), 140)}`] : []),
  ];
}
