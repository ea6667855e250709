import { is } from '../../../common/fields/is.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { textResult } from '../../tools/tool-result.ts';
import { awaitCondition } from '../../tools/waits/await-condition.ts';
import type { WaitCondition } from '../../tools/waits/wait-condition.ts';
import { tabReport } from '../tools/tab-report.ts';
import { inTab, ofBrowser, tabField, useOf } from '../tools/tool-parts.ts';
import { type PageCondition, waitForPage } from './wait-for-page.ts';

type Look = Awaited<ReturnType<typeof waitForPage>>;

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
    ...tabField,
    full: is.boolean.maybe().about('true: the whole snapshot instead of what changed.'),
  },
  category: 'read',
  ...ofBrowser,
  waits: true,
  needs: inTab,
  describe: () => reversibleEffect('Wait for the browser page'),
  watches: {
    surface: 'page',
    probe: ({ kind, value }, { args, output }, context) => {
      const { tab } = { ...args, ...(output.structured as { tab?: string } | undefined) };
      return pageProbe(context, { [kind]: value }, { tab: typeof tab === 'string' ? tab : undefined }).condition;
    },
  },
  async run({ timeoutMs = 10_000, tab, full, ...condition }, context) {
    context.status('waiting for the page');
    const probe = pageProbe(context, condition, { tab, full });
    const { met, afterMs } = await awaitCondition(probe.condition, { timeoutMs, signal: context.signal });
    const head = `Waited ${Number((afterMs / 1000).toFixed(1))} s: ${met ? 'it came' : 'it did not come in time'}`;
    const page = probe.last();
    if (!page) return `${head}.`;
    const changed = page.changed ? ' · page changed' : ' · page did not change';
    return {
      ...textResult(tabReport(context, page, page.changes.text, `${head}${changed}.`)),
      structured: { url: page.url, tab: page.tab, met, changed: page.changed },
    };
  },
});

/** A condition on a page, with what was last seen of it. */
function pageProbe(
  context: ToolContext,
  condition: PageCondition,
  { tab, full }: { tab?: string; full?: boolean },
): { condition: WaitCondition; last(): Look | undefined } {
  let last: Look | undefined;
  const report = () => last && `\n${tabReport(context, last, last.changes.text)}`;
  return {
    last: () => last,
    condition: {
      maxMs: Infinity,
      instead: report,
      async until(signal, timeoutMs) {
        const wait = { condition, timeoutMs, tab, full, use: useOf(context), signal };
        last = await waitForPage(context.services.browsers, context.agent.id, wait);
        return last.met ? report() : undefined;
      },
    },
  };
}
