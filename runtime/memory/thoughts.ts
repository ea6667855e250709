import { attempt } from '../../common/attempt.ts';
import type { Agent } from '../../common/records/agent.ts';
import { oneLine } from '../../common/text/cut-text.ts';
import { localDate } from '../../common/time/local-time.ts';
import type { Services } from '../services.ts';
import { personZone } from '../storage/person-zone.ts';

// The companion's own keyword notes about the agent it sits beside: one memory note for each agent.

const maxLines = 200;
const maxNewLines = 5;
const description = 'My own keyword notes as the subconscious: what I noticed and want to look at again.';

export function thoughtsPath(agentId: string): string {
  return `agents/${agentId}/thoughts.md`;
}

export function isThoughtsPath(path: string): boolean {
  return /^agents\/[^/]+\/thoughts\.md$/i.test(path);
}

/** Gives the number of lines added; nothing when the text holds no line. */
export function keepThoughts(services: Services, agent: Pick<Agent, 'id' | 'name'>, text: string): number | undefined {
  const { secrets, knowledge, clock } = services;
  // Masked whole first: a secret may span lines, or begin with dashes.
  const thoughts = secrets
    .redact(text)
    .split(/[\r\n]/)
    .map((line) => secrets.redact(oneLine(line.replace(/^[-*\s]+/, ''))))
    .filter(Boolean)
    .slice(0, maxNewLines);
  if (thoughts.length === 0) return undefined;

  const kept = thoughtLines(services, agent.id);
  const known = new Set(kept.map((line) => line.replace(/^- (\d{4}-\d\d-\d\d: )?/, '')));
  const fresh = [...new Set(thoughts)].filter((thought) => !known.has(thought));
  if (fresh.length === 0) return 0;

  const day = attempt(() => `${localDate(clock.now(), personZone(services))}: `) ?? '';
  knowledge.memoryWrite({
    path: thoughtsPath(agent.id),
    title: `Thoughts of ${agent.name}'s subconscious`,
    description,
    text: [...kept, ...fresh.map((thought) => `- ${day}${thought}`)].slice(-maxLines).join('\n'),
    by: 'subconscious',
  });
  return fresh.length;
}

export function newestThoughts(services: Services, agentId: string, count = 12): string {
  return attempt(() => thoughtLines(services, agentId).slice(-count).join('\n')) ?? '';
}

function thoughtLines({ knowledge }: Services, agentId: string): string[] {
  const text = knowledge.memoryRead(thoughtsPath(agentId))?.text ?? '';
  return text.split('\n').filter((line) => line.startsWith('- '));
}
