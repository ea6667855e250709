import { errorText } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { firstChars, firstLine, oneLine } from '../../../common/text/cut-text.ts';
import { commitChecksOn, commitsFreely } from '../../consent/approve-step.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { errorResult, textResult } from '../../tools/tool-result.ts';
import { holdsSecret } from '../reading/secret-fields.ts';
import { answerWithin } from '../steps/answer-within.ts';
import { maskSetupKeys, untrusted } from './tab-report.ts';
import { inTab, ofBrowser, tabField, useOf } from './tool-parts.ts';

const notHere =
  'browser.eval did not run: a script could send, publish or pay unseen, and one of these is asked about first here. I read with browser.find, browser.snapshot and browser.extract, and act with browser.act.';
const secretThere =
  'This page has a password or another secret in it, so no script runs here until it is loaded anew (browser.act reload). I read it with browser.find or browser.snapshot.';
const longest = 4000;
const longestRunMs = 30_000;

export const evalTool = defineTool({
  name: 'browser.eval',
  description:
    'Evaluates a script expression in the page and returns its JSON result. For debugging; I act with browser.act and read with browser.find or snapshot.',
  fields: { expression: is.text(4000, { multiline: true }), ...tabField },
  category: 'device',
  ...ofBrowser,
  waitsOn: 'page',
  needs: inTab,
  worksWhen: { here: (services) => commitsFreely(services), why: () => notHere },
  refusedNow: (context) => (commitChecksOn(context) ? notHere : undefined),
  describe: ({ expression }) => ({
    summary: `Run a script in the browser page: ${firstChars(oneLine(expression), 120)}`,
    given: expression,
    reversible: false,
    external: false,
  }),
  async run({ expression, tab: wanted }, context) {
    const { browsers } = context.services;
    const { session, page, tab } = await browsers.tabOf(context.agent.id, wanted, useOf(context));
    if (await holdsSecret(page)) return errorResult(secretThere);
    const value = await answerWithin(longestRunMs, page.evaluate<unknown>(expression)).then(
      asText,
      (error: unknown) => {
        return `Error: ${firstChars(firstLine(errorText(error)), 300)}`;
      },
    );
    // The script may have read what the person typed.
    await browsers.refreshHidden(session, page);
    const text = maskSetupKeys(session.hidden.redact(value, page.url()), session.texts.get(page));
    const lines = [
      `Tab ${tab} · my own browser · ${session.hidden.redact(page.url(), page.url())}`,
      untrusted,
      '---',
      firstChars(text, longest),
      ...(text.length > longest ? ['… (truncated)'] : []),
    ];
    return { ...textResult(lines.join('\n')), structured: { tab } };
  },
});

function asText(value: unknown): string {
  return typeof value === 'string' ? value : (JSON.stringify(value) ?? String(value));
}
