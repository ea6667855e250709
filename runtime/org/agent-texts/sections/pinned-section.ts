import type { Agent } from '../../../../common/records/agent.ts';
import type { Mode } from '../../../../common/records/mode.ts';
import { compareText } from '../../../../common/text/compare-text.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { joined, section } from '../../../../common/text/wording.ts';
import { dayLabel } from '../../../../common/time/format-time.ts';
import { wholeNotes } from '../../../memory/finder/note-reader.ts';
import type { PromptRequest } from '../../../prompts/sections/prompt.ts';
import { skillFileIn } from '../../../prompts/skills/skill-file.ts';
import type { Services } from '../../../services.ts';
import { notePath } from '../../../storage/memory-paths.ts';
import { lookUp } from '../look-up.ts';

type PinnedRequest = Pick<PromptRequest, 'agent' | 'conversationId' | 'runId' | 'withoutNotes'> & { mode?: Mode };

interface PinnedItem {
  full: string;
  /** Says only where to read it. */
  pointer: string;
}

const budgetChars = 3600;
const maxBodyChars = 1200;
const maxDescriptionChars = 300;

/** The skills and notes that an agent always has before it: in full while the budget lasts. */
export function pinnedSection(services: Services, request: PinnedRequest, zone: string): string {
  const { agent, mode } = request;
  const skills = (mode && lookUp(services, () => pinnedSkills(services, agent, mode))) ?? [];
  const notes = lookUp(services, () => pinnedNotes(services, request, zone)) ?? [];
  let used = 0;
  const lines = [...skills, ...notes].map(({ full, pointer }) => {
    const line = used + full.length + 1 <= budgetChars ? full : pointer;
    used += line.length + 1;
    return line;
  });
  return section('## Pinned', lines);
}

function pinnedSkills(services: Services, agent: Agent, mode: Mode): PinnedItem[] {
  const always = services.skills.alwaysFor(agent, mode);
  const opensByName =
    always.length > 0 && services.tools.specsFor(agent, mode.key).some(({ name }) => name === 'knowledge.open');
  return always
    .toSorted((a, b) => compareText(a.name, b.name))
    .map(({ name, description, path }) => {
      const open = opensByName ? `knowledge.open ${name}` : `read ${skillFileIn(path)}`;
      const body = lookUp(services, () => services.skills.get(name, agent.id)?.body.trim());
      const full =
        body !== undefined && body.length <= maxBodyChars
          ? `- ${name} (skill): ${unwrapped(body)}`
          : `- ${name} (skill) – ${brief(description, maxDescriptionChars)} (${open} before that kind of work)`;
      return { full, pointer: `- ${name} (skill – ${open})` };
    });
}

function pinnedNotes(
  services: Services,
  { agent, conversationId, runId, withoutNotes }: PinnedRequest,
  zone: string,
): PinnedItem[] {
  const { knowledge, clock } = services;
  const whole = wholeNotes(services, { agentId: agent.id, runId });
  const notes = knowledge.pinned(agent.id, conversationId).flatMap((note) => whole(note) ?? []);
  // On a member's PC, what is pinned for all agents is for the member's own.
  const left = [...(withoutNotes ? ['agent', 'space'] : []), ...(agent.ofCompany ? ['global', 'space'] : [])];
  const shown = notes.filter(({ scope }) => !left.includes(scope));
  return shown.map(({ id, title, body, description, recordedAt, facts }) => {
    const saved = joined(', ', [...facts, `saved ${dayLabel(recordedAt, zone, clock.now())}`]);
    const source = `(memory.read ${notePath(id)}; ${saved})`;
    const full =
      body.length <= maxBodyChars
        ? `- ${title}: ${unwrapped(body)} (${saved})`
        : `- ${title} – ${brief(description || body, maxDescriptionChars)} ${source}`;
    return { full, pointer: `- ${title} ${source}` };
  });
}

function unwrapped(text: string): string {
  return joined(
    ' ',
    text.split(/[\r\n]/).map((line) => line.trim()),
  );
}
