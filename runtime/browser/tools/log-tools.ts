import { OstrelError } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { type ToolCallResult, textResult } from '../../tools/tool-result.ts';
import { maskSetupKeys, type PageFacts, untrusted } from './tab-report.ts';
import { inTab, limitField, ofBrowser, tabField, useOf } from './tool-parts.ts';

const reading = { category: 'read', ...ofBrowser, needs: inTab } as const;

export const consoleTool = defineTool({
  name: 'browser.console',
  description: "Returns a tab's console messages and uncaught errors since it opened, newest last.",
  fields: { pattern: is.text(200).maybe(), errorsOnly: is.boolean.maybe(), ...limitField, ...tabField },
  ...reading,
  describe: () => reversibleEffect('Read the browser console'),
  async run({ tab, ...wanted }, context) {
    const { logs, redact, head } = await logsOf(context, tab);
    const lines = logs?.consoleLines(redact, wanted) ?? [];
    return logResult(head, `Console of tab ${head.tab}`, lines, 'No console messages.', { count: lines.length });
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
    ...tabField,
  },
  ...reading,
  describe: ({ requestId }) =>
    reversibleEffect(requestId ? `Read browser request ${requestId}` : 'List browser requests'),
  async run({ tab, requestId, ...wanted }, context) {
    const { logs, redact, head } = await logsOf(context, tab);
    const lines = requestId ? await logs?.requestLines(requestId, redact) : (logs?.networkLines(redact, wanted) ?? []);
    if (!lines) {
      throw new OstrelError(
        'not_found',
        `No request ${redact(requestId ?? '')} in this tab's log. List requests with browser.network.`,
      );
    }
    return logResult(head, `Requests of tab ${head.tab}`, lines, 'No requests.');
  },
});

async function logsOf(context: ToolContext, wanted: string | undefined) {
  const { browsers } = context.services;
  const { session, page, tab } = await browsers.tabOf(context.agent.id, wanted, useOf(context));
  await browsers.refreshHidden(session, page);
  const redact = (text: string) => session.hidden.redactLog(text, page.url());
  return {
    logs: session.logs.get(page),
    redact,
    head: { tab, url: redact(page.url()), snapshot: session.texts.get(page) },
  };
}

function logResult(
  { tab, url, snapshot }: Omit<PageFacts, 'title'>,
  title: string,
  lines: string[],
  none: string,
  more?: object,
): ToolCallResult {
  const shown = lines.length > 0 ? maskSetupKeys(lines.join('\n'), snapshot) : none;
  const text = [`${title} · ${url}`, untrusted, shown].join('\n');
  return { ...textResult(text), structured: { tab, ...more } };
}
