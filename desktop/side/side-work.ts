import type { PointerActor } from '../../common/records/pointer.ts';
import type { AgentMemory } from './agent-memory.ts';
import type { SiteGuard } from './guard/site-guard.ts';
import type { PointerReport } from './show-motion.ts';
import type { SideTabs } from './side-tabs.ts';

/** What the side browser does an agent's work with. */
export interface SideWork {
  tabs: SideTabs;
  guard: SiteGuard;
  memory: AgentMemory;
  /** To whoever watches elsewhere. */
  pointer(report: PointerReport): void;
  person(): PointerActor;
}
