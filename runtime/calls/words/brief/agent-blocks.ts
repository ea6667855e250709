import { listPortion, textPortion } from '../../../../common/portion.ts';
import type { LiveCallAgent } from '../../../../common/records/call.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { inQuotes } from '../../../../common/text/in-quotes.ts';
import { asLines } from '../../../../common/text/wording.ts';
import { lookUp } from '../../../org/agent-texts/look-up.ts';
import { withoutComments } from '../../../prompts/sections/standing-text.ts';
import type { Services } from '../../../services.ts';
import { moreInFullTurn } from '../voice-facts.ts';
import type { WorkLines } from '../work-lines.ts';

const allChars = 6000;
const roleChars = 1500;
const shownTasks = 5;

/** The agents that are in a call, with their role, work and, where it may be told, tasks. `selfId` knows its own role. */
export function agentBlocks(
  services: Services,
  agents: readonly Pick<LiveCallAgent, 'agentId' | 'name'>[],
  selfId: string,
  digest: WorkLines,
  mayTell: (agentId: string) => boolean,
): string {
  const blocks = agents.map(({ agentId, name }) =>
    asLines([
      `### ${name}`,
      agentId !== selfId && lookUp(services, () => agentRoleText(services, agentId)),
      mayTell(agentId) && lookUp(services, () => openTasks(services, agentId)),
      `Now: ${lookUp(services, () => digest.line(agentId, name)) ?? `${name} is not working right now.`}`,
    ]),
  );
  return textPortion(blocks.join('\n\n'), allChars, moreInFullTurn);
}

/** What its instructions say under "## My role", else its role in the company. */
function agentRoleText({ agents, secrets }: Services, agentId: string): string {
  const lines = withoutComments(agents.instructions(agentId).others).split('\n');
  const from = lines.findIndex((line) => line.trimEnd() === '## My role') + 1;
  const to = lines.findIndex((line, index) => index >= from && line.startsWith('## '));
  const text = from > 0 ? lines.slice(from, to < 0 ? undefined : to).join('\n') : '';
  return cutText(secrets.redact(text.trim() || (agents.get(agentId)?.role ?? '')), roleChars);
}

export function openTasks({ tasks }: Services, agentId: string): string {
  const { items, rest } = listPortion(tasks.openFor(agentId), shownTasks, (left) => `${left} more`);
  const shown = items.map(({ title, status }) => `${inQuotes(title, 100)}${status === 'waiting' ? ' (waiting)' : ''}`);
  return `Open tasks: ${[...shown, ...(rest ? [rest] : [])].join('; ') || 'none.'}`;
}
