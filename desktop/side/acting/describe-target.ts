import { setTimeout as sleep } from 'node:timers/promises';
import type { WebFacts } from '../../../common/browser/element-facts.ts';
import type { SideStep } from '../../../common/browser/side-request.ts';
import { pressesPlace, webSteps } from '../../../common/browser/web-steps.ts';
import { describeElement, type StepAim } from '../reading/touched-element.ts';
import { SideError } from '../session/side-error.ts';
import { aimPress } from './aim.ts';
import { Hand, PageAsks, personText } from './hand.ts';
import { oneAtATime } from './one-at-a-time.ts';
import { focus } from './run-step.ts';
import type { StepContext } from './step-context.ts';

type Place = Pick<StepContext, 'open' | 'group'>;

const patienceMs = 4000;
const lookMs = 50;

/**
 * What the step would press, or what its keys would go to; null when that is nothing, or when the page asks something in a
 * window of its own (`tab.dialog`). The pointer or the keyboard goes there first, as in the step itself: some elements
 * change then. So the person comes first here too.
 */
export async function describeTarget(context: Place, step: SideStep): Promise<WebFacts | null> {
  const { tab } = context.open;
  // They may just have come from the tab to the app, to say yes to this very step.
  for (let waited = 0; tab.personActive() && waited < patienceMs; waited += lookMs) await sleep(lookMs);
  return oneAtATime(tab, () => describe(context, step));
}

async function describe(context: Place, step: SideStep): Promise<WebFacts | null> {
  const { tab } = context.open;
  if (tab.dialog) return null;
  if (tab.personActive()) throw new SideError(personText, { personActive: true });
  await tab.cdp.ready();
  const hand = new Hand({ ...context, worker: '', motion: 'instant', moved() {} });
  hand.named = step.named ?? 'ref';
  try {
    const aim = await aimOf(hand, step);
    await hand.checkReach(aim);
    return await hand.until(describeElement(tab.cdp, aim));
  } catch (error) {
    if (error instanceof PageAsks) return null;
    throw error;
  } finally {
    // The pointer was nobody's.
    tab.cursors.delete('');
  }
}

async function aimOf(hand: Hand, step: SideStep): Promise<StepAim> {
  const { action, ref, x } = step;
  if (pressesPlace(action) && (ref !== undefined || x !== undefined)) {
    const point = await aimPress(hand, step, 'click');
    await hand.until(hand.arrived);
    return { point };
  }
  if (ref !== undefined && webSteps[action].by !== 'keys') return { element: await hand.until(hand.element(ref)) };
  if (ref !== undefined) await focus(hand, ref);
  return {};
}
