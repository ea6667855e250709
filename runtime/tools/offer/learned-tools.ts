import type { Services } from '../../services.ts';

const offered = 'learned-tools';
const used = 'used-tools';
const maxLearned = 8;

/** Tools that the agent has reached through `tools.call` and is now offered directly. */
export function learnedTools({ kv }: Services, agentId: string): string[] {
  return kv.get<string[]>(offered, agentId) ?? [];
}

/** Notes that the agent uses a tool. Its offer stays as it is, for a provider's cache begins with the tools. */
export function learnTool(services: Services, agentId: string, name: string): void {
  const { kv, clock } = services;
  const known = kv.get<string[]>(used, agentId) ?? learnedTools(services, agentId);
  if (!known.includes(name)) kv.set(used, agentId, [...known, name].slice(-maxLearned), clock.now());
}

/** For when the agent's context is made anew anyway. Says whether this changes what it is offered. */
export function offerLearnedTools({ kv, clock }: Services, agentId: string): boolean {
  const learned = kv.get<string[]>(used, agentId);
  if (!learned) return false;
  kv.set(offered, agentId, learned, clock.now());
  kv.delete(used, agentId);
  return true;
}
