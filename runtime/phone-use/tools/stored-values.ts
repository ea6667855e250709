import type { Box } from '../../../common/desktop/hands.ts';
import { OstrelError } from '../../../common/errors.ts';
import { secretHandleIds } from '../../../common/secrets/secret-handles.ts';
import { approveLink } from '../../consent/approve-link.ts';
import { approvePassword } from '../../consent/approve-password.ts';
import { coverPicture } from '../../media/vision/cover-picture.ts';
import type { NamedFacts } from '../../security/gate/yes.ts';
import { useSecrets } from '../../security/secrets/tools/use-secrets.ts';
import { refuseMasks } from '../../tools/pipeline/keep-values.ts';
import { maskText } from '../../tools/pipeline/masking.ts';
import { verdictFor } from '../../tools/pipeline/pass-gate.ts';
import type { ToolContext, ToolRun } from '../../tools/tool-context.ts';
import { namePlace, placeOn, requirePlace } from '../consent/name-place.ts';
import { browserApp } from '../consent/refuse-own-app.ts';
import type { PhoneNode, PhonePicture, StepOptions } from '../phone-records.ts';
import { stepOptions } from '../step-options.ts';

const plainFieldText =
  'This field shows what is typed, and stored passwords go into password fields only; nothing was typed. I look for the field that the app means for it, or ask the person to enter it.';

/** A screen that moves may not be readable for long. */
const readMs = 6000;

/** The apps that stored values were typed into, by phone. What stands there may show them. */
const received = new WeakMap<object, Map<string, Set<string>>>();

/** A question about a stored value names where it goes: the app on the phone, and the site where that is a browser. */
export async function askAboutStored({ text = '', serial }: { text?: string; serial?: string }, context: ToolContext) {
  if (secretHandleIds(text).length === 0) return namePlace({ serial }, context);
  const isAsked = verdictFor(context, { capability: 'phone' }) !== 'open';
  if (context.deviceId || !isAsked) return {};
  const names = await placeInFront(context, serial);
  return { names, given: `The stored value goes into: ${[names.site, names.app].filter(Boolean).join(' in ')}` };
}

async function placeInFront(context: ToolContext, wanted?: string): Promise<NamedFacts> {
  const { phoneUse } = context.services;
  return placeOn(await phoneUse.uiTree(wanted, stepOptions(context)));
}

/** Takes the values for what is to be typed. A password goes only where nobody can read it, and the agent's own asks. */
export async function valuesToType(context: ToolRun, text: string, serial?: string) {
  const { services } = context;
  refuseMasks(text);
  const ids = secretHandleIds(text);
  if (ids.length === 0) {
    const field = await fieldOn(context, serial).catch(() => undefined);
    const app = field?.pkg ?? 'the phone';
    if (field?.password) await approvePassword(context, app);
    else if (browserApp.test(app)) await approveLink(context, text);
    return useSecrets(context, []);
  }
  const options = stepOptions(context);
  const isPassword = ids.some((id) => services.secrets.find(id)?.row.kind === 'password');
  if (isPassword && !(await fieldOn(context, serial))?.password) throw new OstrelError('forbidden', plainFieldText);
  const state = await services.phoneUse.state(serial, options);
  const phones = received.get(services.phoneUse) ?? new Map<string, Set<string>>();
  received.set(services.phoneUse, phones);
  phones.set(state.serial, (phones.get(state.serial) ?? new Set()).add(state.front?.pkg ?? ''));
  const used = await useSecrets(context, [text], 'phone');
  if (context.yes.named) context.yes.require(await placeInFront(context, serial));
  return used;
}

/** The one that gets what is typed. */
async function fieldOn(context: ToolContext, serial?: string): Promise<PhoneNode | undefined> {
  const { nodes } = await context.services.phoneUse.uiTree(serial, stepOptions(context));
  return nodes.findLast(({ focused }) => focused);
}

/**
 * A picture in which all is black that an agent may not read. Nothing when it cannot be painted, or when nobody can read
 * an app that got a stored value.
 */
export async function pictureFor(
  context: ToolRun,
  wanted: string | undefined,
  options: StepOptions,
): Promise<(PhonePicture & { hidden: number }) | undefined> {
  const { services } = context;
  const { phoneUse } = services;
  const signal = AbortSignal.any([context.signal, AbortSignal.timeout(readMs)]);
  // Both at once, for what is shown may change.
  const [picture, tree] = await Promise.all([
    phoneUse.screenshot(wanted, options),
    phoneUse.uiTree(wanted, { ...options, passive: true, signal }).catch(() => undefined),
  ]);
  if (tree) requirePlace(context, tree);
  else return (await gotStoredValue(context, wanted)) ? undefined : { ...picture, hidden: 0 };
  const { width, height } = picture.screen;
  const hidden = tree.nodes.filter(({ text = '', desc = '' }) =>
    [text, desc].some((one) => maskText(services, one) !== one),
  );
  if (hidden.length === 0) return { ...picture, hidden: 0 };
  const places = hidden.map(({ bounds: [left, top, right, bottom] = [0, 0, width, height] }): Box => {
    return [left, top, right - left, bottom - top];
  });
  const data = await coverPicture(picture, places);
  return data && { ...picture, data, hidden: hidden.length };
}

async function gotStoredValue(context: ToolContext, wanted?: string): Promise<boolean> {
  const { phoneUse } = context.services;
  const phones = received.get(phoneUse);
  if (!phones) return false;
  const { serial, front } = await phoneUse.state(wanted, { ...stepOptions(context), passive: true });
  return phones.get(serial)?.has(front?.pkg ?? '') ?? false;
}
