import { isOpenIn } from '../../../common/browser/open-web.ts';
import { passGate, verdictFor } from '../../tools/pipeline/pass-gate.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { openSites } from './open-sites.ts';

/** Whether the turn may read a page of this site that is open already. Where each look is asked about, that was its question. */
export function isSiteOpen(context: ToolContext, site: string): boolean {
  const web = openSites(context);
  return !site || !web || isOpenIn(web, site) || isEachAsked(context);
}

/** Asks the person before the agent reads a page that is open, but not to this turn. `what` names it in the question. */
export async function passSite(context: ToolContext, site: string, what: string): Promise<void> {
  if (isEachAsked(context)) return;
  const use = `use ${what}, with your sign-in there`;
  const effect = { summary: `Read and ${use}`, wish: `read and ${use}` };
  const step = { name: 'browser.tab', args: { site }, series: true, effect };
  await passGate(step, [{ capability: 'web', site }], context);
}

function isEachAsked(context: ToolContext): boolean {
  return verdictFor(context, { capability: 'web', web: 'tab' }) !== 'open';
}
