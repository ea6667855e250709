import { firstChars } from '../../../common/text/cut-text.ts';
import { SideError } from '../session/side-error.ts';
import type { SideTab } from '../session/side-tab.ts';

export const crashedText = 'The page crashed – reload it (act with a reload step).';

/** While a page asks something in a window of the browser's own, it answers nothing else. */
export function dialogError({ dialog, hidden, cdp }: SideTab): SideError | undefined {
  if (!dialog) return undefined;
  const message = firstChars(JSON.stringify(hidden.redact(dialog.message, cdp.mainUrl)), 160);
  return new SideError(
    `A ${dialog.type} dialog is open (${message}) – press Enter to accept or Escape to dismiss it (act with a press step).`,
  );
}

/** What an agent is told while the tab's server asks for a name and a password. */
export function signInText({ cdp }: SideTab): string | undefined {
  const { signIn } = cdp.tab.state;
  return (
    signIn &&
    `${signIn.site} asks for a name and password before it shows this page. Only the person answers that, in the tab itself; I ask them to.`
  );
}

/** Refuses what a page can't answer now. */
export function requireAnswering(tab: SideTab): void {
  if (tab.cdp.tab.state.gone === 'crashed') throw new SideError(crashedText);
  const error = dialogError(tab);
  if (error) throw error;
}
