import { OstrelError } from '../../common/errors.ts';
import type { ToolContext } from '../tools/tool-context.ts';
import { isCareful } from './approve-step.ts';
import { isPaste } from './step-kinds.ts';

/** Where an agent may run commands unasked, it could read the clipboard as well. `instead`: the tools that enter a text. */
export function refusePaste(context: ToolContext, key: string, instead: string): void {
  if (!isPaste(key) || !isCareful(context)) return;
  throw new OstrelError(
    'forbidden',
    `A paste would put in what the person copied last, which may be a password, so nothing was done. I enter the text with ${instead}.`,
  );
}
