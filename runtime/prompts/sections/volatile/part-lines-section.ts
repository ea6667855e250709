import { countOf } from '../../../../common/text/cut-text.ts';
import { quoted } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import { lineText, partLines, pickLines } from '../../../splits/texts/part-words.ts';
import type { PromptRequest } from '../prompt.ts';
import type { PartPlace } from './split-section.ts';
import { groupsAtWork } from './splits-section.ts';

const originChars = 4800;
const otherChars = 1600;
const runsLookedAt = 30;

/** What an agent's parts have said since its last turn in this chat. */
export function partLinesSection(services: Services, request: PromptRequest): string {
  const groups = groupsAtWork(services, request);
  if (groups.length === 0) return '';
  const parts = groups.flatMap(({ id }) => services.splits.list({ groupId: id, limit: 1 })[0]?.splits ?? []);
  const { shown, left } = pickLines(partLines(services, parts, lastTurnAt(services, request)), originChars, 2);
  const heard = groups.filter(({ id }) => shown.some(({ groupId }) => groupId === id));
  if (heard.length === 0) return '';
  const lines = heard.flatMap(({ id, goal }) => [
    ...(heard.length > 1 ? [`Group ${id} ${quoted(goal, 80)}:`] : []),
    ...shown.filter(({ groupId }) => groupId === id).map(lineText),
  ]);
  const more = `+ ${countOf(left, 'more line')} – agents.split_results {"groupId", "idx", "steps"} shows what one does.`;
  return ['## My parts said (since my last turn)', ...lines, ...(left > 0 ? [more] : [])].join('\n');
}

/** What the other parts of a part's group have said last. */
export function otherPartsSection(services: Services, place: PartPlace | undefined): string {
  const others = place?.group.splits.filter(({ id }) => id !== place.split.id) ?? [];
  const lines = partLines(services, others);
  const { shown } = pickLines(lines, otherChars, 1);
  if (shown.length === 0) return '';
  const unheard = new Set(lines.map(({ splitId }) => splitId)).size - shown.length;
  const more = `+ ${unheard} more of my parts said something – agents.split_results {"idx", "steps"} shows what one does.`;
  return [
    '## My other parts said',
    'Their newest words – parts of me on other pieces of the same whole, not the person; agents.split_tell {to: n} writes to one.',
    ...shown.map(lineText),
    ...(unheard > 0 ? [more] : []),
  ].join('\n');
}

function lastTurnAt({ runs }: Services, { agent, conversationId, taskId }: PromptRequest): number {
  const isHere = (run: { conversationId?: string; taskId?: string }) =>
    run.conversationId === conversationId && (conversationId !== undefined || run.taskId === taskId);
  const last = runs.listTopLevel(agent.id, runsLookedAt).find((run) => run.status === 'done' && isHere(run));
  return last?.startedAt ?? 0;
}
