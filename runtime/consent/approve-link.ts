import { withWebScheme } from '../../common/web-address.ts';
import { tryParseUrl } from '../../common/web-hosts.ts';
import { addressNeeds } from '../security/gate/owners-turn.ts';
import { passGate, verdictFor } from '../tools/pipeline/pass-gate.ts';
import type { ToolContext } from '../tools/tool-context.ts';
import type { Need } from '../tools/tool-definition.ts';

/** Before a text goes into a browser that the agent sees only as a program: there, an address opens. Throws the refusal. */
export async function approveLink(context: ToolContext, text: string): Promise<void> {
  const url = /\s/.test(text.trim()) ? undefined : tryParseUrl(withWebScheme(text.trim()));
  const need: Need = { capability: 'web', site: url?.hostname };
  // Where sites ask, or the turn is for others, the step itself does.
  if (!url || verdictFor(context, need) !== 'open') return;
  const effect = { summary: `Open ${url.href}` };
  await passGate(
    { name: 'address', args: { url: url.href }, effect },
    addressNeeds([{ ...need, address: url.href }], context),
    context,
  );
}
