import { type Effort, effortLevels } from '../../../common/models/effort-levels.ts';

/** Any level below comes before any above, unlike with the router's `closestEffort`. */
export function nearestEffort(asked: Effort, supported: readonly Effort[]): Effort | undefined {
  const above = effortLevels.indexOf(asked) + 1;
  const preferred = [...effortLevels.slice(0, above).reverse(), ...effortLevels.slice(above)];
  return preferred.find((level) => supported.includes(level));
}
