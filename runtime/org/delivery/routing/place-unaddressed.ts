import { agentIdsOf } from '../../../../common/chats/members.ts';
import { replyModeSplit } from '../../../../common/chats/reply-modes.ts';
import { isAgentPaused } from '../../../../common/org/is-agent-paused.ts';
import { listText } from '../../../../common/text/present-texts.ts';
import type { Services } from '../../../services.ts';
import { wordsOfLine } from '../../../turns/input/words-of.ts';
import { lastingWords } from '../../../visibility/whose-words.ts';
import { unansweredKey } from '../wake-keys.ts';
import type { RoutedLine } from './routed-line.ts';

const nudgeAfterMs = 300_000;

const whoseMatter =
  'it is for the one whose matter it is. I answer it with a <chat> block if it is mine – my closing words stay in my run log –, otherwise I stay silent: "not me" is noise.';
/** Of a person's line. After that of anybody else the lead is not woken again. */
const leadChecks = ' If no one claims it, the lead checks once.';

/** Also as earlier versions say it: such a wake may have waited for days, or come from another PC. */
const unaddressedStart = /^The newest line here names no/m;
const nudgeStart = /^Line #\d+ here names no/m;

/** Whether an agent was only woken for a line that may as well be somebody else's. */
export function isForWhoeverMinds(note = ''): boolean {
  return unaddressedStart.test(note) || nudgeStart.test(note);
}

/** The paragraphs of a wake's note, but for those that say that its line names no one. */
export function besideUnaddressed(note = ''): string[] {
  return note.split('\n\n').filter((text) => text && !unaddressedStart.test(text));
}

/** Finds who answers a line that names no one. */
export function placeUnaddressed(services: Services, routed: RoutedLine): void {
  const { line, candidates } = routed;
  const able = ableAmong(services, routed);
  if (routed.chat.task && !routed.agentLike) {
    const owner = candidates.find((id) => id === routed.roomTask?.assigneeId);
    routed.wakeAll(owner ? [owner] : routed.fallbackAmong(able));
    return;
  }
  if (agentIdsOf(routed.members).length < 2) {
    routed.wakeAll(candidates);
    return;
  }
  const { always, pickable } = replyModeSplit(routed.chat.settings, able);
  const top = topMembers(services, able);
  const picked = top.length > 0 ? top.filter((id) => pickable.includes(id)) : routed.fallbackAmong(pickable);
  const byPerson = line.authorKind === 'human';
  const named = namedIn(services, routed);
  const note = `The newest line here names ${named}: ${whoseMatter}${byPerson ? leadChecks : ''}`;
  routed.wakeAll([...always, ...picked], { note, own: false });
  if (byPerson) nudgeLead(services, routed, able, named);
}

/** Whoever reads "Ben, …" would leave it to Ben. Begins with "no" in any case: by that, other versions know these notes. */
function namedIn({ agents }: Services, { line }: RoutedLine): string {
  const archived = line.mentions.flatMap((id) => {
    const agent = agents.get(id);
    return agent?.archivedAt === undefined ? [] : agent.name;
  });
  return archived.length > 0 ? `nobody who still works here (${listText(archived)} left)` : 'none of us';
}

/**
 * Without those who are paused, while anybody else is there. A person's line also waits for archived agents, if there is nobody
 * else; what an agent says doesn't, or one that is restored would go through months of answers.
 */
function ableAmong({ agents }: Services, { agentLike, candidates }: RoutedLine): readonly string[] {
  const live = candidates.filter((id) => agents.get(id)?.archivedAt === undefined);
  const able = live.filter((id) => {
    const agent = agents.get(id);
    return !agent || !isAgentPaused(agent);
  });
  if (able.length > 0) return able;
  return live.length > 0 || agentLike ? live : candidates;
}

/** Those whose manager is not among them: the others are asked by their manager when it is their matter. */
function topMembers(services: Services, agentIds: readonly string[]): string[] {
  const managers = services.agents.managersOf(agentIds);
  return agentIds.filter((id) => managers.has(id) && !agentIds.includes(managers.get(id) ?? ''));
}

/** Any agent's line in the chat withdraws this wake. */
function nudgeLead(services: Services, routed: RoutedLine, able: readonly string[], named: string): void {
  const { conversationId, seq } = routed.line;
  for (const agentId of routed.fallbackAmong(able)) {
    services.wakes.wake({
      agentId,
      reason: 'review',
      conversationId,
      coalesceKey: unansweredKey(conversationId),
      dueAt: services.clock.now() + nudgeAfterMs,
      note: unansweredNudgeText(seq, named),
      // The lead may have read the line by then.
      wokenBy: lastingWords(wordsOfLine(services, routed.line)),
    });
  }
}

function unansweredNudgeText(seq: number, named: string): string {
  return `Line #${seq} here names ${named}, and nobody has answered it for 5 minutes. As this chat's lead I check once whose it is: I answer it with a <chat> block if it is mine, hand it on with an @mention to the one it concerns, or stay silent when it was settled elsewhere.`;
}
