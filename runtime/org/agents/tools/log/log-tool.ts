import { isDirectChat } from '../../../../../common/chats/direct-pair.ts';
import { calledBy } from '../../../../../common/chats/mentions.ts';
import { throwBadRequest } from '../../../../../common/errors.ts';
import { is } from '../../../../../common/fields/is.ts';
import { asText } from '../../../../../common/json.ts';
import { meantBy, severalText } from '../../../../../common/named.ts';
import { endsPortion } from '../../../../../common/portion.ts';
import type { Agent } from '../../../../../common/records/agent.ts';
import type { Run, RunItem } from '../../../../../common/records/run.ts';
import { spentText } from '../../../../../common/records/spend-entry.ts';
import { asLines } from '../../../../../common/text/wording.ts';
import { addDays, localDate, localInstant } from '../../../../../common/time/local-time.ts';
import { parseWhen } from '../../../../../common/time/parse-when.ts';
import type { Services } from '../../../../services.ts';
import { personZone } from '../../../../storage/person-zone.ts';
import { defineTool } from '../../../../tools/define-tool.ts';
import type { ToolContext } from '../../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../../tools/tool-effect.ts';
import { textResult } from '../../../../tools/tool-result.ts';
import { agentActivityLog } from '../../../../turns/journal/agent-activity-log.ts';
import { agentsFor } from '../../../../visibility/company-lists.ts';
import { lineMark } from '../../../agent-texts/lines/line-header.ts';
import { logLines } from './log-lines.ts';

const maxItems = 300;
const maxChars = 24_000;

export const agentLogTool = defineTool({
  name: 'agents.log',
  description:
    'Shows what an agent or I did lately on this PC, turn by turn. Each turn with what started it, thoughts, tool calls, answers, how it ended and what it cost, and what the team spent here today and yesterday; I read it to know what someone really did.',
  fields: {
    agentId: is.text().maybe().about('Id or name; default me.'),
    before: is.text().maybe().about('Turns before this time or this turn; each page names the next.'),
    turns: is.integer(1, 15).maybe().about('Default 5.'),
    offset: is.integer(0).maybe().about('How many characters at the end of these turns I have read.'),
  },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: ({ agentId }) => reversibleEffect(`Read the activity log of ${agentId?.trim() || 'myself'}`),
  run({ agentId = '', before: beforeText, turns = 5, offset = 0 }, context) {
    const { services, reader } = context;
    const { id, name, role } = loggedAgent(context, agentId.trim());
    const before = beforeText?.trim() ? readBefore(services, beforeText) : undefined;
    const { onThisPc: page } = agentActivityLog(services.db, id, { before, maxRuns: turns, maxItems, topLevel: false });
    const label = id === context.agent.id ? `${name} (me)` : `${name} (${role || 'agent'}, ${id})`;
    if (page.runs.length === 0)
      return `${label} has no turns recorded on this PC ${before === undefined ? 'yet' : 'before that time'}.${elsewhereText(services, id)}`;

    const itemsOf = (run: Run) => page.items.filter(({ runId }) => runId === run.id);
    const isOthers = id !== context.agent.id;
    const log = page.runs
      .flatMap((run) =>
        (isOthers && isAlone(services, run)) || !reader.seesRun(run)
          ? 'A turn of which I see nothing here.'
          : logLines(services, run, itemsOf(run)),
      )
      .join('\n');
    const text = asLines([
      `Activity log of ${label} on this PC, oldest first:${elsewhereText(services, id)}`,
      newestOf(log, turns, offset),
      reader.isOwner && spentLine(services, { id, name }),
      page.earlier && `Earlier turns: agents.log {"agentId": "${id}", "before": "${page.runs[0]?.id}"}`,
    ]);
    return { ...textResult(text), quotes: marksOf(services, page) };
  },
});

/** What was done last says the most. */
function newestOf(log: string, turns: number, offset: number): string {
  const unread = offset > 0 ? log.slice(0, -offset) : log;
  return endsPortion(unread, [0, maxChars], (left) => {
    return `${left} earlier characters: the same call with turns ${turns} and offset ${log.length - left}`;
  });
}

/** Of the lines that the log retells, and of the chats that its turns were about. No model reads them. */
function marksOf({ chats }: Services, { runs, items }: { runs: Run[]; items: RunItem[] }): string {
  const rooms = new Set(runs.flatMap(({ conversationId }) => conversationId ?? []));
  const lines = items.flatMap(({ data }) =>
    [data.messageIds].flat().flatMap((id) => chats.messageStore.get(asText(id)) ?? []),
  );
  return [...[...rooms].map((conversationId) => ({ conversationId, seq: 0 })), ...lines].map(lineMark).join(' ');
}

/** What two say to each other is theirs alone. */
function isAlone({ chats }: Services, { conversationId }: Run): boolean {
  const chat = conversationId === undefined ? undefined : chats.get(conversationId);
  return chat !== undefined && isDirectChat(chat);
}

function loggedAgent({ services, agent, reader }: ToolContext, given: string): Agent {
  if (['', 'self', 'me'].includes(given.toLowerCase())) return agent;
  const all = agentsFor(services, reader, { includeArchived: true, untouched: true });
  // An archived one goes by its name only while nobody has taken it.
  for (const agents of [all.filter(({ id }) => id === given), agentsFor(services, reader), all]) {
    const meant = meantBy(given, agents, calledBy);
    if (meant.is === 'one') return meant.thing;
    if (meant.is === 'several') throwBadRequest(severalText(given, meant.things));
  }
  return throwBadRequest(`No agent "${given}" (agents.list names them).`);
}

function readBefore(services: Services, text: string): number | string {
  const turn = services.runs.get(text.trim());
  if (turn) return turn.id;
  const at = parseWhen(text, services.clock.now(), personZone(services));
  return at ?? throwBadRequest('`before` is no time I can read (ISO, e.g. 2026-11-13T09:12:00Z).');
}

/** Of a turn on another PC, this one holds at most a few steps. */
function elsewhereText({ pcs }: Services, agentId: string): string {
  const pcId = pcs.agentElsewhere(agentId);
  return pcId === undefined ? '' : ` (It works on ${pcs.nameOf(pcId) ?? 'another PC'}, which has its newer turns.)`;
}

/** What models, apps and purchases cost today and yesterday, for whoever is asked about it. */
function spentLine(services: Services, { id, name }: { id: string; name: string }): string {
  const zone = personZone(services);
  const today = localDate(services.clock.now(), zone);
  const midnight = (days: number) => localInstant(addDays(today, days), 0, zone);
  const spent = (agentId?: string) =>
    (['yesterday', 'today'] as const)
      .map((day, index) => {
        const within = { agentId, since: midnight(index - 1), until: midnight(index) };
        return `${spentText(services.spend.totals(within).onThisPc) || 'nothing'} ${day}`;
      })
      .join(', ');
  return `Spent on this PC by ${name}: ${spent(id)}. By all agents together: ${spent()}.`;
}
