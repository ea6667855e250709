import { setTimeout as sleep } from 'node:timers/promises';
import type { SideAnswer } from '../../common/browser/side-answer.ts';
import type { SideRequest, SideStep } from '../../common/browser/side-request.ts';
import { retold, type ToldText, told } from '../../common/browser/told-text.ts';
import { errorText } from '../../common/errors.ts';
import { firstChars } from '../../common/text/cut-text.ts';
import { personText } from './acting/hand.ts';
import { runStep } from './acting/run-step.ts';
import type { StepContext } from './acting/step-context.ts';
import { newStepGroup, releaseGroup } from './acting/step-groups.ts';
import { OpenTab } from './guard/open-tab.ts';
import { SideError } from './session/side-error.ts';
import { showMotion } from './show-motion.ts';
import type { SideWork } from './side-work.ts';
import { comeToRest, waitUntilLoaded } from './wait-until-loaded.ts';
import { onCancel } from './waits/wait-for-page.ts';

const longestMs = 35_000;
const loadMs = 10_000;
const betweenMs = 40;
const mayHaveRunText = told`It may have had its effect all the same, so I look before I repeat it.`;
const entering = ['fill', 'type', 'select'];

type StepsDone = Pick<SideAnswer, 'done' | 'error' | 'personActive' | 'timeUp' | 'mayHaveRun' | 'unjudged'> & {
  done: number;
  /** The next step met another thing than the agent had read. */
  isOutdated?: true;
};

/** One after another, until one fails, the person uses the tab, or the time for one call is up. What was done stands. */
export async function runSteps(open: OpenTab, request: SideRequest, work: SideWork): Promise<StepsDone> {
  const { tab } = open;
  const { steps = [], agent, motion = 'human', pace } = request;
  const group = newStepGroup();
  const context: StepContext = {
    open,
    agentId: agent.id,
    motion,
    pace,
    group,
    moved: (path, action, ref) => showMotion(tab, agent, { path, action, ref }, work.pointer),
  };
  const start = performance.now();
  const before = tab.network.inflight();
  let isStopped = false;
  const forget = onCancel(tab, agent.id, () => void (isStopped = true));
  let done = 0;
  await tab.holdPicking(true);
  try {
    for (const step of steps) {
      if (done > 0 && performance.now() - start >= longestMs) {
        return { done, timeUp: true, error: timeUpText(done, steps.length) };
      }
      if (isStopped) throw new SideError('Stopped.');
      if (tab.personActive()) throw new SideError(personText, { personActive: true });
      context.open = await OpenTab.enter(tab, request, work.memory);
      // What the step sends away is known before it is gone.
      if (!tab.dialog) await tab.refreshHidden();
      context.hasPressed = false;
      await runStep(context, step);
      context.hasPressed = false;
      done++;
      if (entering.includes(step.action) && !tab.dialog) await tab.refreshHidden();
      await sleep(betweenMs);
      if (tab.navigating && !tab.dialog) await waitUntilLoaded(tab, loadMs);
    }
    await comeToRest(tab, before);
    return { done };
  } catch (error) {
    const failure = failureOf(error, open, { done, step: steps[done] });
    // Filled in again, a field is no other than before.
    return context.hasPressed && !failure.mayHaveRun && !['fill', 'select'].includes(steps[done]?.action ?? '')
      ? { done, ...failure, error: told`${failure.error} ${mayHaveRunText}`, mayHaveRun: true }
      : { done, ...failure };
  } finally {
    forget();
    // A page that asks something in a window of its own answers neither.
    void releaseGroup(tab, group);
    void tab.holdPicking(false);
  }
}

function failureOf(
  error: unknown,
  open: OpenTab,
  { done, step }: { done: number; step?: SideStep },
): Omit<StepsDone, 'done' | 'timeUp' | 'error'> & { error: ToldText } {
  const message = retold((text) => firstChars(text, 400), open.failure(errorText(error)));
  const name = retold(() => `Step ${done + 1} (${step?.action})`);
  if (!(error instanceof SideError)) return { error: told`${name} failed: ${message}` };
  const isPlain = done === 0 || /^Step \d/.test(message);
  return {
    error: isPlain ? message : told`${name}: ${message}`,
    ...(error.personActive && { personActive: true }),
    ...(error.mayHaveRun && { mayHaveRun: true }),
    ...(error.unjudged && { unjudged: true }),
    ...(error.isOutdated && { isOutdated: true }),
  };
}

function timeUpText(done: number, total: number): ToldText {
  const steps = (from: number, to: number) => (from === to ? told`step ${from}` : told`steps ${from}–${to}`);
  const rest = steps(done + 1, total);
  return told`The time for one call was up, so ${rest} did not start – ${steps(1, done)} ran; send only ${rest} again.`;
}
