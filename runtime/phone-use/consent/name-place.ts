import { firstChars } from '../../../common/text/cut-text.ts';
import { verdictFor } from '../../tools/pipeline/pass-gate.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { stepOptions } from '../step-options.ts';
import { screenFacts } from './screen-facts.ts';

/** For the question about a step: the app in front, and what lies under the finger. A point says nothing to people. */
export async function namePlace(
  { serial, x, y }: { serial?: string; x?: number; y?: number },
  context: ToolContext,
): Promise<{ given?: string }> {
  const { deviceId, services } = context;
  if (deviceId || verdictFor(context, { capability: 'phone' }) === 'open') return {};
  const tree = await services.phoneUse
    .uiTree(serial, { ...stepOptions(context), passive: true })
    .catch(() => undefined);
  if (!tree) return {};
  const isTouch = x !== undefined && y !== undefined;
  const { name } = isTouch ? screenFacts(tree, { at: { x, y }, careful: false, behind: [] }) : {};
  const app = tree.nodes[0]?.pkg;
  return { given: [name && `On: "${firstChars(name, 60)}"`, app && `In: ${app}`].filter(Boolean).join('\n') };
}
