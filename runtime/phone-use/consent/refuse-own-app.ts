import { showsOwnPage } from '../../../common/desktop/own-page.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { Services } from '../../services.ts';
import type { PhoneNode, PhonePoint, StepOptions } from '../phone-records.ts';

const ownApp = /tamsel|ostrel/i;
/** Any of these may show our page. */
export const browserApp = /chrom|firefox|fenix|browser|brave|opera|emmx|duckduckgo|vivaldi|webapk/i;
const refusal =
  "That is Tamsel itself on the person's phone, where they answer for themselves. Nothing was touched. I bring up another app first (phone.key home, phone.open).";
const unreadText =
  'A question waits for the person, and nobody can read which page the phone shows: it may be the one where they answer. Nothing was touched. I look with phone.ui_tree, then take the step again, or bring up another app first (phone.key home, phone.open).';

/** An agent that could press there would allow itself whatever it asks for, and write as the person. */
export async function refuseOwnApp(
  { phoneUse, security }: Pick<Services, 'phoneUse' | 'security'>,
  serial: string | undefined,
  options: StepOptions,
): Promise<void> {
  const state = await phoneUse.state(serial, options).catch(() => undefined);
  const app = state?.front?.pkg;
  const isOwn = app && ownApp.test(app);
  if (app && !isOwn && !browserApp.test(app)) return;
  const tree = isOwn ? undefined : await phoneUse.uiTree(serial, options).catch(() => undefined);
  if (isOwn || tree?.nodes.some(isOwnPage)) throw new OstrelError('forbidden', refusal);
  if (!tree && security.requests().length > 0) throw new OstrelError('forbidden', unreadText);
}

/** The panel lists what waits for the person, their questions too: while there is one, no agent presses there. */
export async function isOnOwnPanel(
  { phoneUse, security }: Pick<Services, 'phoneUse' | 'security'>,
  { serial, at: { x, y } }: { serial?: string; at: PhonePoint },
  options: StepOptions,
): Promise<boolean> {
  const { nodes } = await phoneUse.uiTree(serial, { ...options, bubble: true });
  const isThere = nodes.some(({ pkg = '', bounds: [left, top, right, bottom] = [0, 0, 0, 0] }) => {
    return ownApp.test(pkg) && x >= left && x < right && y >= top && y < bottom;
  });
  if (isThere && security.requests().length > 0) throw new OstrelError('forbidden', refusal);
  return isThere;
}

/** Browsers call the page by its title. That of an older PC has no mark. */
function isOwnPage({ cls, text, desc, pkg = '' }: PhoneNode): boolean {
  const isOurs = (title = '') => showsOwnPage(title) || /(?:^|– )Tamsel$/.test(title);
  return ownApp.test(pkg) || (cls === 'WebView' && [text, desc].some(isOurs));
}
