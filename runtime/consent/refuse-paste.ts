import { OstrelError } from '../../common/errors.ts';
import type { ToolContext } from '../tools/tool-context.ts';
import { isCareful } from './approve-step.ts';
import { isPaste } from './step-kinds.ts';

/**
 * Where an agent may run commands unasked, it could read the clipboard as well. `instead`: the tools that enter a text.
 *
 * Keys alone tell a paste. A program's own "Paste", in a menu and in any language, is a click like others, and so is that of
 * the middle button, which on Linux puts in what was selected last, but also opens links and closes tabs.
 */
export function refusePaste(context: ToolContext, key: string, instead: string): void {
  if (!isPaste(key) || !isCareful(context)) return;
  throw new OstrelError(
    'forbidden',
    `A paste would put in what the person copied last, which may be a password, so nothing was done. I enter the text with ${instead}.`,
  );
}
