import { OstrelError } from '../../../common/errors.ts';
import { secretHandleIds } from '../../../common/secrets/secret-handles.ts';
import type { NamedFacts } from '../../security/gate/yes.ts';
import { useSecrets } from '../../security/secrets/tools/use-secrets.ts';
import { verdictFor } from '../../tools/pipeline/pass-gate.ts';
import type { ToolContext, ToolRun } from '../../tools/tool-context.ts';
import { siteIn } from '../consent/screen-facts.ts';
import { stepOptions } from '../step-options.ts';

const plainFieldText =
  'This field shows what is typed, and stored passwords go into password fields only; nothing was typed. I look for the field that the app means for it, or ask the person to enter it.';

/** The apps that stored values were typed into, by phone. What stands there may show them. */
const received = new WeakMap<object, Map<string, Set<string>>>();

/** A question about a stored value names where it goes: the app on the phone, and the site where that is a browser. */
export async function askAboutStored({ text = '', serial }: { text?: string; serial?: string }, context: ToolContext) {
  const isAsked = verdictFor(context, { capability: 'phone' }) !== 'open';
  if (context.deviceId || !isAsked || secretHandleIds(text).length === 0) return {};
  const names = await placeInFront(context, serial);
  return { names, given: `The stored value goes into: ${[names.site, names.app].filter(Boolean).join(' in ')}` };
}

async function placeInFront(context: ToolContext, wanted?: string): Promise<NamedFacts> {
  const { phoneUse } = context.services;
  const options = stepOptions(context);
  const { serial, front } = await phoneUse.state(wanted, options);
  const site = siteIn(await phoneUse.uiTree(serial, options));
  return {
    where: `Phone ${serial}`,
    app: front?.pkg ?? 'an app',
    site,
  };
}

/** Takes the values for what is to be typed. A password goes only where nobody can read it. */
export async function valuesToType(context: ToolRun, text: string, serial?: string) {
  const { services } = context;
  const ids = secretHandleIds(text);
  if (ids.length === 0) return useSecrets(context, []);
  const options = stepOptions(context);
  const isPassword = ids.some((id) => services.secrets.find(id)?.row.kind === 'password');
  if (isPassword) {
    const { nodes } = await services.phoneUse.uiTree(serial, options);
    const field = nodes.findLast(({ focused }) => focused);
    if (!field?.password) throw new OstrelError('forbidden', plainFieldText);
  }
  const state = await services.phoneUse.state(serial, options);
  const phones = received.get(services.phoneUse) ?? new Map<string, Set<string>>();
  received.set(services.phoneUse, phones);
  phones.set(state.serial, (phones.get(state.serial) ?? new Set()).add(state.front?.pkg ?? ''));
  const used = await useSecrets(context, [text], 'phone');
  if (context.yes.named) context.yes.require(await placeInFront(context, serial));
  return used;
}

/** Whether a picture of the phone might show a stored value. Of a screen that cannot be read, nobody knows. */
export async function showsStoredValue(context: ToolContext, wanted?: string): Promise<boolean> {
  const { phoneUse, secrets } = context.services;
  const phones = received.get(phoneUse);
  if (!phones) return false;
  const options = { ...stepOptions(context), passive: true };
  const { serial, front } = await phoneUse.state(wanted, options);
  if (!phones.get(serial)?.has(front?.pkg ?? '')) return false;
  const tree = await phoneUse.uiTree(serial, options).catch(() => undefined);
  return (
    tree?.nodes.some(({ text = '', desc = '' }) => [text, desc].some((one) => secrets.redact(one) !== one)) ?? true
  );
}
