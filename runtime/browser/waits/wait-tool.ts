import { is } from '../../../common/fields/is.ts';
import { asObject, asText } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { textResult } from '../../tools/tool-result.ts';
import { awaitCondition } from '../../tools/waits/await-condition.ts';
import type { WaitCondition } from '../../tools/waits/wait-condition.ts';
import { type WaitedPage, wheres } from '../places/browser-place.ts';
import { tabReport } from '../tools/tab-report.ts';
import { inTab, ofBrowser, type PlaceChoice, placeFields, placeFor } from '../tools/tool-parts.ts';
import type { PageCondition } from './wait-for-page.ts';

const longestMs = 30_000;

export const waitTool = defineTool({
  name: 'browser.wait',
  description:
    'Waits until the page shows a text, reaches an address, changes or goes idle, up to 30 s. Then I get what changed.',
  fields: {
    text: is.text(300).maybe(),
    url: is.text(500).maybe().about('Part of the address.'),
    change: is.boolean.maybe(),
    idle: is.boolean.maybe().about('Network idle.'),
    timeoutMs: is.integer(100, longestMs).maybe(),
    ...placeFields,
    full: is.boolean.maybe().about('true: the whole snapshot instead of what changed.'),
  },
  category: 'read',
  does: 'reads',
  ...ofBrowser,
  waits: true,
  needs: inTab,
  describe: () => reversibleEffect('Wait for the browser page'),
  watches: {
    surface: 'page',
    probe: ({ kind, value }, { args, output }, context) => {
      const where = wheres.find((one) => one === args.where);
      const tab = asText(asObject(output.structured).tab) || asText(args.tab) || undefined;
      return pageProbe(context, { [kind]: value }, { tab, where }).condition;
    },
  },
  async run({ timeoutMs = 10_000, tab, where, full, ...condition }, context) {
    context.status('waiting for the page');
    const probe = pageProbe(context, condition, { tab, where, full });
    const { met, afterMs } = await awaitCondition(probe.condition, { timeoutMs, signal: context.signal });
    const head = `Waited ${Number((afterMs / 1000).toFixed(1))} s: ${met ? 'it came' : 'it did not come in time'}`;
    const page = probe.last();
    if (!page) return `${head}.`;
    probe.checkHands();
    const { url, changed, error } = page;
    return {
      ...textResult(tabReport(context, page, page.text, `${head}${changeText(changed)}${whyText(met, error)}.`)),
      structured: { url, tab: page.tab, met, changed },
    };
  },
});

function changeText(changed: boolean | undefined): string {
  return changed === undefined ? '' : changed ? ' · page changed' : ' · page did not change';
}

function whyText(met: boolean, error = ''): string {
  return met || !error ? '' : ` (${firstChars(error, 200).replace(/\.$/, '')})`;
}

/** A condition on a page, with what was last seen of it. */
function pageProbe(
  context: ToolContext,
  condition: PageCondition,
  { full, ...choice }: PlaceChoice & { full?: boolean },
): { condition: WaitCondition; last(): WaitedPage | undefined; checkHands(): void } {
  let last: WaitedPage | undefined;
  const place = placeFor(context, choice);
  const report = () => last && `\n${tabReport(context, last, last.text)}`;
  return {
    last: () => last,
    checkHands: () => place.checkHands(),
    condition: {
      maxMs: place.longestWaitMs,
      instead: report,
      async until(signal, timeoutMs) {
        last = await place.wait({ condition, timeoutMs, tab: choice.tab, full, signal });
        return last.met ? report() : undefined;
      },
    },
  };
}
