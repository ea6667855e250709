import { OstrelError } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { textFrom } from '../../../common/portion.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { joined } from '../../../common/text/wording.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { maskText } from '../../tools/pipeline/masking.ts';
import { passGate } from '../../tools/pipeline/pass-gate.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { errorResult, type ToolCallResult } from '../../tools/tool-result.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { maskSetupKeys, pageResult, placeLine, tabLine, tabReport, untrusted } from './tab-report.ts';
import { inTab, ofBrowser, type PlaceChoice, placeFields, readIn } from './tool-parts.ts';

const reading = { category: 'read', does: 'reads', ...ofBrowser, needs: inTab } as const;

export const snapshotTool = defineTool({
  name: 'browser.snapshot',
  description:
    "Returns a tab's accessibility snapshot with element refs. Its refs are what browser.act works on; browser.find returns only matching lines.",
  fields: placeFields,
  ...reading,
  describe: () => reversibleEffect('Read the browser page'),
  async run({ tab, where }, context) {
    const page = await readIn(context, { tab, where }, (place) => place.snapshot(tab));
    return pageResult(page, tabReport(context, page, page.text));
  },
});

export const screenshotTool = defineTool({
  name: 'browser.screenshot',
  description: 'Takes a screenshot of a tab. It is for visual checks; elements to act on come from browser.snapshot.',
  direct: ['web'],
  fields: { ...placeFields, fullPage: is.boolean.maybe().about('The whole page (my own browser).') },
  ...reading,
  describe: () => reversibleEffect('Screenshot of the browser page'),
  async run({ tab, where, fullPage }, context): Promise<ToolCallResult> {
    const picture = await readIn(context, { tab, where }, (place) => place.screenshot({ tab, fullPage }));
    const { mime, dataBase64, url, note } = picture;
    return {
      content: [
        { type: 'image', mime, dataBase64 },
        { type: 'text', text: joined('\n', [tabLine(picture), note]) },
      ],
      structured: { url, tab: picture.tab },
    };
  },
});

export const extractTool = defineTool({
  name: 'browser.extract',
  description:
    'Returns the visible text of a page, or of a CSS selector in my own browser; with ref, what stands in that field. One that only its words call secret is read once the person allows it.',
  fields: {
    ...placeFields,
    css: is.text(500).maybe(),
    ref: is.text(24).maybe().about('A field, e.g. "e12".'),
    maxChars: is.integer(500, 100_000).maybe(),
    offset: is.integer(0).maybe().about('The character to go on from.'),
  },
  ...reading,
  describe: () => reversibleEffect('Read text from the browser page'),
  async run({ tab, where, ref, css, offset = 0, maxChars = 30_000 }, context) {
    if (ref !== undefined) return readField(context, { tab, where, ref });
    const read = await readIn(context, { tab, where }, (place) => place.extract({ tab, css }));
    const text = maskText(context.services, maskSetupKeys(read.text, read.snapshot));
    const lines = [tabLine(read), untrusted, '---', textFrom(text, offset, maxChars)];
    return pageResult(read, lines.join('\n'));
  },
});

export const findOnPageTool = defineTool({
  name: 'browser.find',
  description:
    'Finds elements on the page by words of their role, name or text, with refs. Only the matching snapshot lines come back.',
  fields: { query: is.text(200).about('e.g. "button send".'), ...placeFields },
  ...reading,
  describe: ({ query }) => reversibleEffect(`Find "${firstChars(query, 80)}" on the browser page`),
  async run({ query, tab, where }, context) {
    const found = await readIn(context, { tab, where }, (place) => place.find(query, tab));
    const text = found.text || `Nothing on the page matches "${query}".`;
    return pageResult(found, tabReport(context, found, text), { matches: found.matches });
  },
});

async function readField(context: ToolContext, { ref, ...place }: PlaceChoice & { ref: string }) {
  const read = (allowed?: string) =>
    readIn(context, place, (browser) => browser.field({ tab: place.tab, ref, ...(allowed && { allowed }) }));
  const seen = await read();
  if (seen.closedField) await approveField(context, seen.closedField);
  const field = seen.closedField ? await read(seen.closedField) : seen;
  if (field.closedField) return errorResult('The page changed that field meanwhile, so it was not read.');
  return pageResult(field, [placeLine(field), untrusted, '---', field.text || '(empty)'].join('\n'));
}

/** Each time, in every mode. Throws the refusal. */
async function approveField(context: ToolContext, field: string): Promise<void> {
  if (colleagueView(context.services, context.runId)) {
    throw new OstrelError('forbidden', `${field} may be secret, so it is read for the owner alone.`);
  }
  const effect = { summary: `Read what stands in the field ${field}, which may be secret` };
  await passGate({ name: 'field', args: { field }, effect }, [{ capability: 'accounts', eachTime: true }], context);
}
