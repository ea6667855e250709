import { webSteps } from '../../../common/browser/web-steps.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { motionStyles } from '../../../common/pointer/timed-point.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { refusePaste } from '../../consent/refuse-paste.ts';
import { mayTellPage } from '../../security/gate/others-addresses.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { refuseMasks } from '../../tools/pipeline/keep-values.ts';
import type { ToolContext, ToolRun } from '../../tools/tool-context.ts';
import type { Does } from '../../tools/tool-definition.ts';
import { type ToolCallResult, textResult } from '../../tools/tool-result.ts';
import type { StepsCall, StepsDone } from '../places/browser-place.ts';
import { tabReport } from '../tools/tab-report.ts';
import { inTab, ofBrowser, type PlaceChoice, placeFields, placeFor } from '../tools/tool-parts.ts';
import { namedSite, needsOfSteps, shownSteps, wholeSteps } from './shown-step.ts';
import { stepFields, stepLabel, type ToolStep } from './step-fields.ts';

const callFields = {
  ...placeFields,
  motion: is
    .oneOf(motionStyles)
    .maybe()
    .about(
      'human (default: a hand-like curve in the style of the person recorded, its speed set by pointer.pace), glide (short and straight-ish) or instant.',
    ),
  full: is.boolean.maybe().about('true: the whole snapshot instead of what changed.'),
};

function whatTheyDo(steps: readonly Pick<ToolStep, 'action'>[], context: ToolContext): Does {
  const isQuiet = steps.every(({ action }) => webSteps[action].by === 'look' || webSteps[action].by === 'address');
  return isQuiet && !mayTellPage(context) ? 'reads' : 'sends';
}

const acting = { category: 'device', ...ofBrowser, waitFor: 'page' } as const;

export const actTool = defineTool({
  name: 'browser.act',
  description:
    'Does one action on the page, such as click, fill or select, and returns what changed. type presses real keys for autocomplete; many steps at once go in browser.batch.',
  direct: ['web'],
  fields: { ...stepFields, ...callFields },
  ...acting,
  does: (step, context) => whatTheyDo([step], context),
  needs: {
    ...inTab,
    files: ['files'],
    access: 'read',
    more: ({ tab, where, ...step }, context) => needsOfSteps(context, [step], { tab, where }),
  },
  describe: ({ tab, where, ...step }, context) => ({
    summary: shownSteps(context, [step], { tab, where }),
    wish: shownSteps(context, [step], { tab, where }),
    given: wholeSteps(context, [step], { tab, where }),
    names: namedSite(context, { tab, where }),
    reversible: !step.submit,
    external: step.submit === true,
  }),
  run: ({ tab, where, motion, full, ...step }, context) =>
    runBrowserSteps(context, { steps: [step], tab, where, motion, full }),
});

export const batchTool = defineTool({
  name: 'browser.batch',
  description:
    'Runs up to 20 browser.act steps on one tab in one call, stopping at the first that fails. I get how many ran and one change list.',
  onlyHere: ({ host }) =>
    host.sideBrowser &&
    "In the person's browser a batch also stops after about 35 s and names the steps still to send.",
  fields: { steps: is.list(is.record(stepFields), 20), ...callFields },
  ...acting,
  does: ({ steps }, context) => whatTheyDo(steps, context),
  needs: {
    ...inTab,
    more: ({ steps, tab, where }, context) => [
      ...steps.flatMap(({ files = [] }) => files.map((path) => ({ capability: 'read', path }) as const)),
      ...needsOfSteps(context, steps, { tab, where }),
    ],
  },
  describe({ steps, tab, where }, context) {
    const submits = steps.some(({ submit }) => submit);
    const labels = shownSteps(context, steps, { tab, where });
    return {
      summary: firstChars(`Batch of ${steps.length}: ${labels}`, 900),
      wish: labels,
      given: wholeSteps(context, steps, { tab, where }),
      names: namedSite(context, { tab, where }),
      reversible: !submits,
      external: submits,
    };
  },
  run: (call, context) => runBrowserSteps(context, call),
});

/** Runs an agent's steps on one tab, and tells it how far they came and what changed. */
async function runBrowserSteps(
  context: ToolRun,
  { where, ...call }: Omit<StepsCall, 'yes'> & PlaceChoice,
): Promise<ToolCallResult> {
  const { steps, tab } = call;
  for (const { action, key = '', value = '', x, y } of steps) {
    refuseMasks(value);
    if (action === 'press') refusePaste(context, key, 'fill or type');
    // Without the other one, the step would go to the middle of the element.
    if (webSteps[action].needs === 'place' && (x === undefined) !== (y === undefined)) {
      throwBadRequest(`Nothing ran. ${action} takes both x and y, or neither.`);
    }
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
