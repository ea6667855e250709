import { approveStep, commitChecksOn, isCareful } from '../../consent/approve-step.ts';
import { mayCommitBy } from '../../consent/classify-press.ts';
import { joined } from '../../consent/screen-words.ts';
import { paymentSight } from '../../consent/way-to-pay.ts';
import { Yes } from '../../security/gate/yes.ts';
import type { ToolRun } from '../../tools/tool-context.ts';
import type { PhoneNode, PhonePoint, PhoneTree } from '../phone-records.ts';
import { stepOptions } from '../step-options.ts';
import { requirePlace } from './name-place.ts';
import { isOnOwnPanel, refuseOwnApp } from './refuse-own-app.ts';
import { screenFacts, siteIn } from './screen-facts.ts';

interface PhoneCommit {
  /** The phone that is `meant`, and that then gets the step. */
  serial: string;
  /** As the steps of a browser are called. */
  action: 'click' | 'drag' | 'type' | 'press';
  key?: string;
  value?: string;
  at?: PhonePoint;
  /** A finger that scrolls starts on anything: only words that send or pay count, and what can be slid to the side. */
  scrolls?: 'up or down' | 'aside';
  /** The app's own panel takes it where that lies over the screen. */
  bubble?: boolean;
  /** It confirms what the screen shows, as a PIN does. */
  confirms?: boolean;
}

/** Asks before a step that would send, publish or pay, by the same rules as in a browser. Throws the refusal. */
export async function approvePhoneStep(context: ToolRun, step: PhoneCommit): Promise<Yes> {
  const { phoneUse, secrets, pcs } = context.services;
  const { serial, at, value, scrolls, bubble, confirms } = step;
  const options = stepOptions(context);
  await refuseOwnApp(context.services, serial, options);
  const free = Yes.to(context.agent.id);
  if (bubble && at && (await isOnOwnPanel(context.services, { serial, at }, options))) return free;
  if (context.yes.named?.app) requirePlace(context, await phoneUse.uiTree(serial, options));
  if (!commitChecksOn(context)) return free;
  const phone = `Phone ${pcs.nameOf(serial) ?? serial}`;
  const target = async () => {
    const tree = await phoneUse.uiTree(serial, options).catch(() => undefined);
    if (!tree) return { where: phone, ...(!scrolls && { unread: true as const }) };
    const facts = screenFacts(tree, { at, typed: value, careful: isCareful(context), behind: behind(phoneUse, tree) });
    const app = tree.nodes[0]?.pkg ?? 'an app';
    const where = { where: `${phone}, ${app}`, seller: joined([app, siteIn(tree)]) };
    const { name = '', shown = '', role } = facts;
    const mayPay = scrolls === 'aside' && role && paymentSight(facts) === 'shown';
    if (scrolls && !mayPay && !mayCommitBy(shown) && !mayCommitBy(name)) return where;
    return confirms
      ? { ...facts, ...where, role: 'button', name: 'confirm', shown: undefined }
      : { ...facts, ...where };
  };
  return approveStep(context, step, {
    target,
    shown: (text) => secrets.redact(text),
    asks: '',
    call: at ? undefined : context.yes,
    isOutdated: () => false,
  });
}

/** The screens that steps were judged on last, by phone. Of one with a dialog, Android describes the dialog alone. */
const whole = new WeakMap<object, Map<string, PhoneTree>>();

function behind(phoneUse: object, tree: PhoneTree): readonly PhoneNode[] {
  const screens = whole.get(phoneUse) ?? new Map<string, PhoneTree>();
  whole.set(phoneUse, screens);
  const last = screens.get(tree.serial);
  const isDialog = last && last.nodes[0]?.pkg === tree.nodes[0]?.pkg && areaOf(tree) < areaOf(last);
  if (!isDialog) screens.set(tree.serial, tree);
  return isDialog ? last.nodes : [];
}

function areaOf({ nodes }: PhoneTree): number {
  const [left, top, right, bottom] = nodes[0]?.bounds ?? [0, 0, 0, 0];
  return (right - left) * (bottom - top);
}
