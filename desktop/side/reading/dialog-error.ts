import { retold, type ToldText } from '../../../common/browser/told-text.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { OpenTab } from '../guard/open-tab.ts';
import { SideError } from '../session/side-error.ts';
import type { SideTab } from '../session/side-tab.ts';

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

/** What an agent is told while the tab's server asks for a name and a password. */
export function signInText({ cdp }: SideTab): ToldText | undefined {
  const { signIn } = cdp.tab.state;
  return (
    signIn &&
    retold(
      () =>
        `${signIn.site} asks for a name and password before it shows this page. Only the person answers that, in the tab itself; I ask them to.`,
    )
  );
}

/** Refuses what a page can't answer now. */
export function requireAnswering(open: OpenTab): void {
  if (open.tab.cdp.tab.state.gone === 'crashed') throw new SideError(crashedText);
  const error = dialogError(open);
  if (error) throw error;
}
