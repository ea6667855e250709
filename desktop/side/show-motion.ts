import { leanPath } from '../../common/pointer/lean-path.ts';
import { samplePath } from '../../common/pointer/plan-motion.ts';
import { agentPointerColour } from '../../common/pointer/pointer-colour.ts';
import { surfaceName } from '../../common/pointer/surface.ts';
import type { TimedPoint } from '../../common/pointer/timed-point.ts';
import type { PointerPoint } from '../../common/records/pointer.ts';
import { firstChars } from '../../common/text/cut-text.ts';
import type { PointerAction } from './acting/step-context.ts';
import type { SideTab } from './session/side-tab.ts';

export type PointerReport = Omit<PointerPoint, 'at'>;

interface Motion {
  path: readonly TimedPoint[];
  action: PointerAction;
  ref?: string;
}

const drawnPoints = 80;
const toldPoints = 40;

/** The page draws the agent's pointer on its way, and whoever watches elsewhere sees it too. */
export function showMotion(
  tab: SideTab,
  agent: { id: string; name: string },
  { path, action, ref }: Motion,
  tell: (report: PointerReport) => void,
): void {
  const end = path.at(-1);
  if (!end) return;
  const drawn = leanPath(samplePath(path, drawnPoints)).map(({ x, y, t, r }) => ({
    x: tenth(x),
    y: tenth(y),
    t: Math.round(t),
    r,
  }));
  const { id, name } = agent;
  const cursor = [id, firstChars(name, 40), agentPointerColour(id), drawn, action === 'click'] as const;
  tab.cdp.ask('cursor', [...cursor]).catch(() => {});
  const target = ref === undefined ? undefined : tab.refs.get(ref);
  tell({
    surface: surfaceName('side', tab.id),
    actor: { kind: 'agent', id, name },
    x: end.x,
    y: end.y,
    action,
    path: samplePath(path, toldPoints),
    ...(ref !== undefined && { target: { ref, role: target?.role, name: firstChars(target?.name ?? '', 80) } }),
  });
}

function tenth(value: number): number {
  return Math.round(value * 10) / 10;
}
