import { attempt } from '../../../common/attempt.ts';
import { OstrelError } from '../../../common/errors.ts';
import { isThere } from '../../../machine/files/is-there.ts';
import { blobIdOfPath } from '../../media/blocks/deliverable-paths.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { missingFileText, workspacePath } from '../files/workspace-paths.ts';
import type { ToolContext } from '../tool-context.ts';
import type { Need } from '../tool-definition.ts';
import { verdictFor } from './pass-gate.ts';

/**
 * Nobody is asked about a step that reads what is not there. Others are not told which files there are, and where an app or
 * another company looks for its files, only they know.
 */
export function requireFiles(asked: readonly Need[], context: ToolContext): void {
  const { services, runId, deviceId } = context;
  const isAsked = asked.some((need) => verdictFor(context, need) !== 'open');
  if (!isAsked || deviceId || colleagueView(services, runId)) return;
  for (const { capability, path: written, elsewhere } of asked) {
    if (capability !== 'read' || !written || elsewhere) continue;
    const path = workspacePath(context, written);
    if (attempt(() => isThere(path)) === false && !blobIdOfPath(services.paths, path)) {
      throw new OstrelError('not_found', missingFileText(context, written, path));
    }
  }
}
