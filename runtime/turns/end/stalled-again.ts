import type { ErrorData } from '../../../common/errors.ts';
import type { Services } from '../../services.ts';
import type { Turn } from '../run/turn.ts';

/**
 * A model that thinks in silence for longer than it may is cut off, and would be in each further try. After the second time
 * the person decides, who may know of a better model.
 */
export function stalledAgain({ runs }: Services, turn: Turn, error: ErrorData | undefined): ErrorData | undefined {
  if (error?.details?.quietMs === undefined) return undefined;
  const hasStalled = (runId: string) => runs.items(runId, { kinds: ['note'] }).some(({ data }) => data.stalled);
  if (!turn.earlier.some(({ id }) => hasStalled(id))) return undefined;
  const message = `${error.message} That was the second time, and each try costs as much. Should it try again, or would another model do better?`;
  return { ...error, message, details: { ...error.details, noUse: true } };
}
