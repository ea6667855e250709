import { Lazy } from '../controls/lazy.tsx';
import { usageList } from '../data/models.ts';

const stack = new Lazy(() => import('../settings/models/usage/plan-usage-stack.tsx'));

/** The plans' usage badges. Their code is fetched only where there is a plan. */
export function UsageMeter() {
  const code = usageList.value.length > 0 ? stack.get() : undefined;
  return code ? <code.PlanUsageStack /> : null;
}
