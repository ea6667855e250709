import { SideError } from '../session/side-error.ts';
import type { SideTab } from '../session/side-tab.ts';

const mark = `document.querySelector('meta[name="tamsel-hosted"]') !== null`;
const refused =
  'This tab shows Tamsel itself, where the person decides about my own steps. I neither read nor use it there; my tools do the same, and what only the person may do I ask them for.';

/** On Tamsel's own page, of whichever PC, an agent could answer in the person's place. */
export async function refuseOwnPage(tab: SideTab): Promise<void> {
  // A page that asks something answers nothing else, and ours never does.
  if (!tab.dialog && (await tab.cdp.inWorld(mark))) throw new SideError(refused);
}
