import { findLines } from '../../../common/browser/find-lines.ts';
import { is } from '../../../common/fields/is.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { type ToolCallResult, textResult } from '../../tools/tool-result.ts';
import { maskSetupKeys, type PageFacts, tabLine, tabReport, untrusted } from './tab-report.ts';
import { inTab, ofBrowser, tabField, useOf } from './tool-parts.ts';

/** A search reads further than an agent is shown. */
const searchedChars = 500_000;
const reading = { category: 'read', ...ofBrowser, needs: inTab } as const;

export const snapshotTool = defineTool({
  name: 'browser.snapshot',
  description:
    "Returns a tab's accessibility snapshot with element refs. Its refs are what browser.act works on; browser.find returns only matching lines.",
  fields: tabField,
  ...reading,
  describe: () => reversibleEffect('Read the browser page'),
  async run({ tab }, context) {
    const page = await context.services.browsers.snapshot(context.agent.id, { tab, use: useOf(context) });
    return ofPage(page, tabReport(context, page, page.snapshot));
  },
});

export const screenshotTool = defineTool({
  name: 'browser.screenshot',
  description: 'Takes a screenshot of a tab. It is for visual checks; elements to act on come from browser.snapshot.',
  fields: { ...tabField, fullPage: is.boolean.maybe().about('The whole page.') },
  ...reading,
  describe: () => reversibleEffect('Screenshot of the browser page'),
  async run({ tab, fullPage }, context): Promise<ToolCallResult> {
    const picture = await context.services.browsers.screenshot(context.agent.id, {
      tab,
      fullPage,
      use: useOf(context),
    });
    const { data, mime, url } = picture;
    return {
      content: [
        { type: 'image', mime, dataBase64: Buffer.from(data).toString('base64') },
        { type: 'text', text: tabLine(picture) },
      ],
      structured: { url, tab: picture.tab },
    };
  },
});

export const extractTool = defineTool({
  name: 'browser.extract',
  description: 'Returns the visible text of a page, or of a CSS selector.',
  fields: { ...tabField, css: is.text(500).maybe(), maxChars: is.integer(500, 100_000).maybe() },
  ...reading,
  describe: () => reversibleEffect('Read text from the browser page'),
  async run({ tab: wanted, css, maxChars }, context) {
    const { services, agent } = context;
    const { session, page, tab } = await services.browsers.tabOf(agent.id, wanted, useOf(context));
    const read = await services.browsers.extract(agent.id, { tab, css, maxChars });
    const lines = [
      tabLine(read),
      untrusted,
      '---',
      maskSetupKeys(read.text, session.texts.get(page)),
      ...(read.truncated ? ['… (truncated)'] : []),
    ];
    return ofPage(read, lines.join('\n'));
  },
});

export const findOnPageTool = defineTool({
  name: 'browser.find',
  description:
    'Finds elements on the page by words of their role, name or text, with refs. Only the matching snapshot lines come back.',
  fields: { query: is.text(200).about('e.g. "button send".'), ...tabField },
  ...reading,
  describe: ({ query }) => reversibleEffect(`Find "${firstChars(query, 80)}" on the browser page`),
  async run({ query, tab }, context) {
    const { browsers } = context.services;
    const { session, page } = await browsers.tabOf(context.agent.id, tab, useOf(context));
    const state = await browsers.reader.state(session, page, searchedChars);
    const { lines, more } = findLines(state.snapshot.split('\n'), query);
    const shown = lines.map((line) => line.replace(/^- /, ''));
    if (more > 0) shown.push(`… ${more} more – narrow the query`);
    const text = shown.join('\n') || `Nothing on the page matches "${query}".`;
    return ofPage(state, tabReport(context, state, text), { matches: lines.length + more });
  },
});

function ofPage({ url, tab }: PageFacts, text: string, more?: object): ToolCallResult {
  return { ...textResult(text), structured: { url, tab, ...more } };
}
