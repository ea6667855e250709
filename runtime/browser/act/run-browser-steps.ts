import { OstrelError } from '../../../common/errors.ts';
import { isCareful } from '../../consent/approve-step.ts';
import { isPaste } from '../../consent/step-kinds.ts';
import { refuseMasks } from '../../tools/pipeline/keep-values.ts';
import type { ToolRun } from '../../tools/tool-context.ts';
import { type ToolCallResult, textResult } from '../../tools/tool-result.ts';
import type { StepsCall, StepsDone } from '../places/browser-place.ts';
import { tabReport } from '../tools/tab-report.ts';
import { type PlaceChoice, placeFor } from '../tools/tool-parts.ts';
import { shownSteps } from './shown-step.ts';
import { stepLabel, type ToolStep } from './step-fields.ts';

const notPasted =
  'A paste would put in what the person copied last, which may be a password, so nothing was done. I enter the text with fill or type.';

/** Runs an agent's steps on one tab, and tells it how far they came and what changed. */
export async function runBrowserSteps(
  context: ToolRun,
  { where, ...call }: Omit<StepsCall, 'yes'> & PlaceChoice,
): Promise<ToolCallResult> {
  const { steps, tab } = call;
  for (const { value = '' } of steps) refuseMasks(value);
  // Where an agent may run commands unasked, it could read the clipboard as well.
  if (steps.some(({ action, key = '' }) => action === 'press' && isPaste(key)) && isCareful(context)) {
    throw new OstrelError('forbidden', notPasted);
  }
  const place = placeFor(context, { tab, where });
  context.status(steps.length === 1 ? shownSteps(context, steps, { tab, where }) : `${steps.length} browser steps`);
  const done = await place.steps({ ...call, yes: context.yes });
  const { changed, url, full, timeUp } = done;
  return {
    ...textResult(tabReport(context, done, done.text, headOf(steps, done))),
    ...(done.done === 0 && done.failure !== undefined && !done.mayHaveRun && { isError: true }),
    ...effectOf(steps, done),
    structured: { done: done.done, total: done.total, changed, url, tab: done.tab, full, timeUp },
  };
}

function headOf(steps: readonly ToolStep[], result: StepsDone): string {
  const { done, total, failure, changed, urlChanged, newTab, timeUp, url, tab } = result;
  if (timeUp) return timeUpText(steps, result);
  const [first] = steps;
  const why = failure?.replace(/\.$/, '');
  const ran =
    total === 1 && first
      ? `${stepLabel(first)}: ${why === undefined ? 'done' : `failed – ${why}`}`
      : `Batch: ${done} of ${total} steps done${why === undefined ? '' : ` – step ${done + 1} (${nextLabel(steps, done)}) failed: ${why}`}`;
  const page = changed === undefined ? '' : changed ? ' · page changed' : ' · page did not change';
  return `${ran}${page}${urlChanged ? ` (now ${url})` : ''}${newTab ? ` (now in tab ${tab})` : ''}.`;
}

function nextLabel(steps: readonly ToolStep[], done: number): string {
  const step = steps[done];
  return step ? stepLabel(step) : 'next';
}

function timeUpText(steps: readonly ToolStep[], { done, total }: StepsDone): string {
  const rest = done + 1 === total ? `step ${total}` : `steps ${done + 1}–${total}`;
  const ran = done === 1 ? 'Step 1' : `Steps 1–${done}`;
  return `Batch: ${done} of ${total} steps done – stopped before step ${done + 1} (${nextLabel(steps, done)}) because one call's time was up: ${rest} did not run. ${ran} ran and must not be sent again; send only ${rest} as a new batch.`;
}

/** How a step that reaches beyond the company ended, as far as the page shows it. */
function effectOf(
  steps: readonly ToolStep[],
  { done, total, changed, mayHaveRun }: StepsDone,
): Pick<ToolCallResult, 'effect'> {
  if (!steps.some(({ submit }) => submit)) return {};
  if (done === total) return { effect: { status: changed ? 'confirmed' : 'unknown' } };
  const ran = mayHaveRun ? done + 1 : done;
  return { effect: { status: steps.slice(0, ran).some(({ submit }) => submit) ? 'unknown' : 'failed' } };
}
