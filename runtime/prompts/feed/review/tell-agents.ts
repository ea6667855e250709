import { join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { splitHowIWork } from '../../../../common/org/instruction-sections.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { stripStandardComment } from '../../../org/agents/compose-instructions.ts';
import type { Services } from '../../../services.ts';
import { ownersWords } from '../../../visibility/whose-words.ts';
import { cleanPromptText } from '../../texts/clean-prompt-text.ts';
import type { StandardText } from '../text-feed-store.ts';
import type { ReviewedText } from './reviewed-texts.ts';
import { teamStandardPath } from './reviewed-texts.ts';
import { readOwnCopy, standardChangeLines } from './text-copies.ts';

/** Wakes each agent whose own copy hides the change of a standard from it. `before` gives the standard it knew. */
export function tellAgentsWithOwnCopy(
  services: Services,
  reviewed: ReviewedText,
  current: StandardText,
  before: (agent: Agent) => string | undefined,
): void {
  if (!reviewed.agentsKeepCopies) return;
  const { path, label } = reviewed;
  const source = current.from === 'feed' ? ", from Tamsel's text feed" : '';
  for (const agent of services.agents.list()) {
    const old = before(agent);
    if (!old || old === current.text || services.pcs.agentElsewhere(agent.id)) continue;
    const copy = attempt(() => ownCopy(services, agent, reviewed));
    if (!copy?.text || [current.text, splitHowIWork(current.text).how].includes(copy.text)) continue;
    services.wakes.wake({
      agentId: agent.id,
      wokenBy: ownersWords,
      reason: 'review',
      coalesceKey: `standard-update:${agent.id}:${path}:${sha256Hex(current.text)}`,
      origin: { source: `system-prompt:${label}`, label: `Standard update: ${label}` },
      note: [
        `The standard of one of my texts changed (${path}${source}). I have my own copy at ${copy.place}, which stands instead of it, so the change does not reach me by itself.`,
        ...standardChangeLines(services, label, old, current.text),
        'I decide what serves my work: take the new standard (I remove my copy, so the standard stands again), take the changed lines into my copy while keeping what is mine, or keep my copy as it is. Placeholders like {{user_name}} stay placeholders in my copy. I make the change directly and note my decision in a line.',
      ].join('\n'),
    });
  }
}

function ownCopy({ agentCore }: Services, agent: Agent, { path, copy }: ReviewedText): { text: string; place: string } {
  const how =
    path === teamStandardPath && splitHowIWork(cleanPromptText(stripStandardComment(agentCore.read(agent.id)))).how;
  if (how) return { text: how, place: 'the top of my SYSTEM.md (my own "# How I work")' };
  const file = join(agentCore.folder(agent.id), copy);
  return { text: readOwnCopy(file), place: file };
}
