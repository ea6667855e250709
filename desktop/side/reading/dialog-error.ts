import { firstChars } from '../../../common/text/cut-text.ts';
import type { OpenTab } from '../guard/open-tab.ts';
import { SideError } from '../session/side-error.ts';

export const crashedText = 'The page crashed – reload it (act with a reload step).';

/** While a page asks something in a window of the browser's own, it answers nothing else. */
export function dialogError(open: OpenTab): SideError | undefined {
  const { dialog } = open.tab;
  if (!dialog) return undefined;
  const message = firstChars(JSON.stringify(open.text(dialog.message)), 160);
  return new SideError(
    `A ${dialog.type} dialog is open (${message}) – press Enter to accept or Escape to dismiss it (act with a press step).`,
  );
}

/** Refuses what a page can't answer now. */
export function requireAnswering(open: OpenTab): void {
  if (open.tab.cdp.tab.state.gone === 'crashed') throw new SideError(crashedText);
  const error = dialogError(open);
  if (error) throw error;
}
