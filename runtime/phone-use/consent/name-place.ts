import { firstChars } from '../../../common/text/cut-text.ts';
import type { NamedFacts } from '../../security/gate/yes.ts';
import { verdictFor } from '../../tools/pipeline/pass-gate.ts';
import type { ToolContext, ToolRun } from '../../tools/tool-context.ts';
import type { ToolEffect } from '../../tools/tool-effect.ts';
import type { PhoneTree } from '../phone-records.ts';
import { stepOptions } from '../step-options.ts';
import { screenFacts, siteIn } from './screen-facts.ts';

/** What is entered there runs. */
const terminals = /termux|terminal|androidterm|connectbot|ssh/i;

/**
 * For the question about a step: the app in front, and what lies under the finger. A point says nothing to people. The answer
 * is for further steps in that app too: what pays, sends or publishes there asks by itself.
 */
export async function namePlace(
  { serial, x, y }: { serial?: string; x?: number; y?: number },
  context: ToolContext,
): Promise<Pick<ToolEffect, 'given' | 'names' | 'phoneApp'>> {
  const { deviceId, services } = context;
  if (deviceId || verdictFor(context, { capability: 'phone' }) === 'open') return {};
  const tree = await services.phoneUse
    .uiTree(serial, { ...stepOptions(context), passive: true })
    .catch(() => undefined);
  if (!tree) return {};
  const isTouch = x !== undefined && y !== undefined;
  const { name } = isTouch ? screenFacts(tree, { at: { x, y }, careful: false, behind: [] }) : {};
  const names = placeOn(tree);
  const { app, site } = names;
  const given = [name && `On: "${firstChars(name, 60)}"`, app && `In: ${[site, app].filter(Boolean).join(' in ')}`];
  return { given: given.filter(Boolean).join('\n'), names, phoneApp: phoneAppOf(tree.serial, app, site) };
}

export function phoneAppOf(serial: string, app = '', site = ''): string | undefined {
  return app && !terminals.test(app) ? `${app} ${site} on ${serial}` : undefined;
}

/** Where a step on the phone lands: the app in front, and the site where that is a browser. */
export function placeOn(tree: PhoneTree): NamedFacts {
  return { where: `Phone ${tree.serial}`, app: tree.nodes[0]?.pkg, site: siteIn(tree) };
}

/** Another app may have come to the front since the person was asked. */
export function requirePlace({ yes }: Pick<ToolRun, 'yes'>, tree: PhoneTree): void {
  if (yes.named?.app) yes.require(placeOn(tree));
}
