import type { Agent } from '../../../common/records/agent.ts';
import type { Mode } from '../../../common/records/mode.ts';
import type { SkillInfo } from '../../../common/records/skill.ts';

/** What the runtime needs of the skill registry so far. The registry itself is not built yet. */
export interface SkillRegistry {
  list(): { name: string }[];
  /** The skills in the agent's own folder, by name. */
  mainFor(agent: Agent): SkillInfo[];
  /** The skills that the agent's prompt lists in this mode. */
  indexFor(agent: Agent, mode: Mode): SkillInfo[];
  /** The next read looks at the skill files again. */
  invalidate(): void;
  /** The skills that are loaded into every turn of this agent in this mode. */
  alwaysFor(agent: Agent, mode: Mode): { name: string; description: string }[];
  /** The copy of that name which the agent sees. */
  get(name: string, agentId: string): { body: string } | undefined;
}
