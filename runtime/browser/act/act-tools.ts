import { is } from '../../../common/fields/is.ts';
import { motionStyles } from '../../../common/pointer/timed-point.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { mayTellPage } from '../../security/gate/others-addresses.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Does } from '../../tools/tool-definition.ts';
import { inTab, ofBrowser, placeFields } from '../tools/tool-parts.ts';
import { runBrowserSteps } from './run-browser-steps.ts';
import { namedSite, needsOfText, shownSteps, wholeSteps } from './shown-step.ts';
import { stepFields, type ToolStep } from './step-fields.ts';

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
/** They only look around. */
const quietActions: readonly string[] = ['hover', 'scroll', 'scroll_into_view', 'back', 'forward', 'reload'];

function whatTheyDo(steps: readonly Pick<ToolStep, 'action'>[], context: ToolContext): Does {
  const isQuiet = steps.every(({ action }) => quietActions.includes(action));
  return isQuiet && !mayTellPage(context) ? 'reads' : 'sends';
}

const acting = { category: 'device', ...ofBrowser, waitsOn: 'page' } as const;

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
    more: ({ tab, where, ...step }, context) => needsOfText(context, [step], { tab, where }),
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
      ...needsOfText(context, steps, { tab, where }),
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
