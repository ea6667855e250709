import { expect } from 'vitest';
import type { SideStep } from '../../../common/browser/side-request.ts';
import { errorText } from '../../../common/errors.ts';
import { openSideTab } from '../open-side-tab.test-support.ts';
import { takeSnapshot } from '../reading/take-snapshot.ts';
import { describeTarget } from './describe-target.ts';
import { runStep } from './run-step.ts';
import type { StepContext } from './step-context.ts';
import { newStepGroup } from './step-groups.ts';

type Fields = Omit<SideStep, 'action' | 'ref' | 'toRef'>;
/** Elements by their names. */
export type NamedStep = Fields & { on?: string; to?: string };

/** A page of a real browser with an agent at work in it. */
export async function openActingTab(pages: Record<string, string>) {
  const page = await openSideTab(pages);
  await page.load('/');
  const { open } = page;
  const context: StepContext = { open, worker: 'ann', motion: 'instant', group: newStepGroup(), moved() {} };
  const refOf = async (name: string) => {
    const find = async () => {
      const { refs } = (await takeSnapshot(open)).snapshot;
      return [...refs].find(([, element]) => element.name === name)?.[0];
    };
    // Frames of other sites come later.
    await expect.poll(find, { timeout: 30_000, message: name }).toBeDefined();
    return (await find()) ?? '';
  };
  const named = async (action: SideStep['action'], { on, to, ...fields }: NamedStep): Promise<SideStep> => ({
    action,
    ...(on && { ref: await refOf(on) }),
    ...(to && { toRef: await refOf(to) }),
    ...fields,
  });
  return {
    ...page,
    refOf,
    named,
    /** "done", or why not. */
    run: (step: SideStep, how: Partial<StepContext> = {}) =>
      runStep({ ...context, ...how }, step).then(() => 'done', errorText),
    /** What the person would read of the step. */
    describe: (step: SideStep) => describeTarget(context, step),
  };
}
