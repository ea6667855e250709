import { is } from '../../../common/fields/is.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { type ToolCallResult, textResult } from '../../tools/tool-result.ts';
import type { PageText } from '../places/browser-place.ts';
import { maskSetupKeys, untrusted } from './tab-report.ts';
import { inTab, limitField, ofBrowser, placeFields, readIn } from './tool-parts.ts';

const reading = { category: 'read', does: 'reads', ...ofBrowser, needs: inTab } as const;

export const consoleTool = defineTool({
  name: 'browser.console',
  description: "Returns a tab's console messages and uncaught errors since it opened, newest last.",
  fields: { pattern: is.text(200).maybe(), errorsOnly: is.boolean.maybe(), ...limitField, ...placeFields },
  ...reading,
  describe: () => reversibleEffect('Read the browser console'),
  async run({ tab, where, ...wish }, context) {
    const log = await readIn(context, { tab, where }, (place) => place.console(wish, tab));
    return logResult(`Console of tab ${log.tab}`, log, 'No console messages.', { count: log.count });
  },
});

export const networkTool = defineTool({
  name: 'browser.network',
  description:
    "Lists a tab's network requests since it opened, or shows one with its body. Cookies and auth headers stay out.",
  fields: {
    urlPattern: is.text(300).maybe(),
    failedOnly: is.boolean.maybe(),
    ...limitField,
    requestId: is.text(40).maybe().about('One request with its body.'),
    ...placeFields,
  },
  ...reading,
  describe: ({ requestId }) =>
    reversibleEffect(requestId ? `Read browser request ${requestId}` : 'List browser requests'),
  async run({ tab, where, urlPattern: pattern, failedOnly: errorsOnly, ...more }, context) {
    const wish = { pattern, errorsOnly, ...more };
    const log = await readIn(context, { tab, where }, (place) => place.network(wish, tab));
    return logResult(`Requests of tab ${log.tab}`, log, 'No requests.');
  },
});

function logResult(title: string, { tab, url, text, snapshot }: PageText, none: string, more?: object): ToolCallResult {
  const shown = text ? maskSetupKeys(text, snapshot) : none;
  return { ...textResult([`${title} · ${url}`, untrusted, shown].join('\n')), structured: { tab, ...more } };
}
