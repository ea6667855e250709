import type { Services } from '../../services.ts';

const namespace = 'learned-tools';
const maxLearned = 8;

/** The tools that the agent last reached through `tools.call`. From its next turn on it is offered them directly. */
export function learnedTools({ kv }: Services, agentId: string): string[] {
  return kv.get<string[]>(namespace, agentId) ?? [];
}

export function learnTool(services: Services, agentId: string, name: string): void {
  const known = learnedTools(services, agentId);
  if (known.includes(name)) return;
  services.kv.set(namespace, agentId, [...known, name].slice(-maxLearned), services.clock.now());
}
