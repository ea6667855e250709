import { retold, type ToldText, told } from '../../../common/browser/told-text.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { OpenTab } from '../guard/open-tab.ts';
import { SideError } from '../session/side-error.ts';
import { requireAnswering } from './dialog-error.ts';

const longest = 24_000;

/** What the page shows, as plain text. */
export async function pageText(open: OpenTab): Promise<ToldText> {
  requireAnswering(open);
  const { tab } = open;
  // A cut through a secret would leave a part that nobody knows.
  const text = await tab.cdp.ask('text', [2 * longest]).catch(() => {
    throw new SideError('The page text could not be read. Wait for the page to finish loading.');
  });
  await tab.refreshHidden();
  const shown = open.text(text);
  if (!shown.trim()) return told`(The page shows no text.)`;
  if (shown.length <= longest) return shown;
  const start = retold((whole) => firstChars(whole, longest - 80), shown);
  return told`${start}\n… (the text is longer – cut at ${longest} characters)`;
}
