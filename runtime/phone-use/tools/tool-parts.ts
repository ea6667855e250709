import { is } from '../../../common/fields/is.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { phoneReachRule } from '../../devices/phones/list-phones.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { ToolEffect } from '../../tools/tool-effect.ts';

export const ofPhone = {
  category: 'device',
  remote: true,
  needs: { gate: 'phone', byOt: [] },
  worksWhen: phoneReachRule,
} as const;

export const notVerified = 'Not verified – I read phone.ui_tree before the next step.';
export const storedValueNote =
  'The phone got the stored value; phone.ui_tree shows it as its secret:// handle (masked), not as typed text.';

export const serialField = is.text(120).maybe().about('Needed only with several phones (phone.devices).');
export const bubbleField = is.boolean
  .maybe()
  .about(
    'true: the screen as the person sees it, with Tamsel’s bubble and to-do button over the app. Default: without them.',
  );

export function phoneEffect(summary: string, { deviceId }: ToolContext, reversible = false): ToolEffect {
  return { summary, resource: pcOf(deviceId), reversible, external: false };
}

export function pcOf(deviceId: string | undefined): string {
  return deviceId ?? 'this PC';
}

export function label(text = ''): string {
  return firstChars(text, 80);
}
