import { join } from 'node:path';
import { topManager } from '../../../../common/org/top-manager.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { securitySettings } from '../../../../common/settings/section-readers.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { ownAgents } from '../../../org/agents/own-agents.ts';
import type { Services } from '../../../services.ts';
import { ownersWords } from '../../../visibility/whose-words.ts';
import type { ReviewedText } from './reviewed-texts.ts';
import { standardChangeLines } from './text-copies.ts';

/** Who decides on the company's texts; nobody while that agent works on another PC, whose runtime asks it. */
export function reviewingLead(services: Services): Agent | undefined {
  const agents = ownAgents(services);
  const lead = topManager(agents) ?? agents.find(({ managerId }) => !managerId) ?? agents[0];
  return lead && !services.pcs.agentElsewhere(lead.id) ? lead : undefined;
}

/** Asks the lead what to take of a new standard for a text that the team changed. Says whether anybody was asked. */
export function offerToLead(services: Services, reviewed: ReviewedText, base: string, current: string): boolean {
  const { paths, settings, wakes } = services;
  const { path, label, copy, security } = reviewed;
  const lead = reviewingLead(services);
  if (!lead) return false;
  const isThePersons = security && [security.mode, securitySettings(settings.get()).mode].includes('secure');
  wakes.wake({
    agentId: lead.id,
    wokenBy: ownersWords,
    reason: 'review',
    coalesceKey: `prompt-update:${path}:${sha256Hex(current)}`,
    origin: { source: `system-prompt:${label}`, label: `System prompt update: ${label}` },
    note: [
      `Tamsel has a new standard for a text my team changed: ${path}. Our own version at ${join(paths.data, copy)} has been kept unchanged.`,
      ...standardChangeLines(services, label, base, current),
      isThePersons
        ? "This is a Secure-mode agreement and the person's to change: I tell them in one line what changed and whether I would take it, and they decide in Settings › Security."
        : 'I decide for the team: take the new standard (I remove our copy, so the standard stands again), take the useful changed lines into our copy while keeping the agreements in it, or keep it. I make the useful change directly and briefly record my decision.',
      'tools.find / tools.call find any tools I need.',
    ].join('\n'),
  });
  return true;
}
