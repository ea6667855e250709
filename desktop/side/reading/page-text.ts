import { firstChars } from '../../../common/text/cut-text.ts';
import { SideError } from '../session/side-error.ts';
import type { SideTab } from '../session/side-tab.ts';
import { requireAnswering } from './dialog-error.ts';

const longest = 24_000;

/** What the page shows, as plain text. */
export async function pageText(tab: SideTab): Promise<string> {
  requireAnswering(tab);
  // A cut through a secret would leave a part that nobody knows.
  const text = await tab.cdp.ask('text', [2 * longest]).catch(() => {
    throw new SideError('The page text could not be read. Wait for the page to finish loading.');
  });
  await tab.refreshHidden();
  const shown = tab.hidden.redact(text, tab.cdp.mainUrl);
  if (!shown.trim()) return '(The page shows no text.)';
  if (shown.length <= longest) return shown;
  return `${firstChars(shown, longest - 80)}\n… (the text is longer – cut at ${longest} characters)`;
}
