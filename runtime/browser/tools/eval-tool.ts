import { is } from '../../../common/fields/is.ts';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { commitChecksOn, commitsFreely } from '../../consent/approve-step.ts';
import { scriptNeeds } from '../../security/gate/owners-turn.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { textResult } from '../../tools/tool-result.ts';
import { hostSeen } from '../act/shown-step.ts';
import { handsBefore } from '../takeover/hands-before.ts';
import { maskSetupKeys, placeLine, untrusted } from './tab-report.ts';
import { inTab, ofBrowser, placeFields, readIn } from './tool-parts.ts';

const notHere =
  'browser.eval did not run: a script could send, publish or pay unseen, and one of these is asked about first here. I read with browser.find, browser.snapshot and browser.extract, and act with browser.act.';

export const evalTool = defineTool({
  name: 'browser.eval',
  description:
    'Evaluates a script expression in the page and returns its JSON result. For debugging; I act with browser.act and read with browser.find or snapshot.',
  fields: { expression: is.lines(4000), ...placeFields },
  category: 'device',
  does: 'sends',
  ...ofBrowser,
  waitFor: 'page',
  needs: { ...inTab, more: ({ tab, where }, context) => scriptNeeds(hostSeen(context, { tab, where }), context) },
  worksWhen: { here: (services) => commitsFreely(services), why: () => notHere },
  refusedNow: (context) => (commitChecksOn(context) || handsBefore(context) ? notHere : undefined),
  describe: ({ expression }) => ({
    summary: `Run a script in the browser page: ${firstChars(oneLine(expression), 120)}`,
    given: expression,
    reversible: false,
    external: false,
  }),
  async run({ expression, tab, where }, context) {
    const answer = await readIn(context, { tab, where }, (place) => place.evaluate(expression, tab));
    const lines = [
      placeLine(answer),
      untrusted,
      '---',
      maskSetupKeys(answer.text, answer.snapshot),
      ...(answer.truncated ? ['… (truncated)'] : []),
    ];
    return { ...textResult(lines.join('\n')), structured: { tab: answer.tab } };
  },
});
