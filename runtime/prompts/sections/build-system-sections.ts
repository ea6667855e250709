import type { Services } from '../../services.ts';
import type { StableRequest, SystemSection } from './prompt.ts';

/** The stable half of an agent's system prompt. So far it holds the agent's own instructions only. */
export function buildSystemSections({ org, secrets }: Services, { agent }: StableRequest): SystemSection[] {
  return [{ name: 'system-md', text: secrets.redact(org.instructions(agent.id)) }];
}
