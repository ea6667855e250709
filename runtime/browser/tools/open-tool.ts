import { OstrelError } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { secretHandleIds } from '../../../common/secrets/secret-handles.ts';
import { tryParseUrl, urlHost } from '../../../common/web-hosts.ts';
import { approveReceiver } from '../../security/secrets/tools/approve-receiver.ts';
import { useSecrets } from '../../security/secrets/tools/use-secrets.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { passGate, verdictFor } from '../../tools/pipeline/pass-gate.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { textResult } from '../../tools/tool-result.ts';
import { checkPageUrl } from '../steps/page-url.ts';
import { tabReport } from './tab-report.ts';
import { ofBrowser, tabField, useOf } from './tool-parts.ts';

export const openTool = defineTool({
  name: 'browser.open',
  description: 'Opens a web page in my own browser and returns its snapshot with element refs. I keep my logins there.',
  fields: {
    url: is.text(4000).about('A stored link with a token works as secret://<id>.'),
    newTab: is.boolean.maybe().about('Else the current tab.'),
    ...tabField,
  },
  category: 'read',
  ...ofBrowser,
  waitsOn: 'page',
  needs: { gate: 'web', web: 'open', series: true },
  describe: ({ url }) => reversibleEffect(`Open ${url}`, urlHost(url)),
  async run({ url: given, newTab, tab }, context) {
    const { services, agent } = context;
    context.status(`opening ${urlHost(given) || 'a page'}`);
    const secrets = await useSecrets(context, [given]);
    const open = async () => {
      const url = secrets.fill(given);
      await passFilledSite(context, given, urlHost(url));
      const host = tryParseUrl(checkPageUrl(url))?.hostname ?? '';
      for (const id of secretHandleIds(given)) await approveReceiver(context, id, host);
      return services.browsers.open(agent.id, { url, newTab, tab, use: useOf(context) });
    };
    const page = await open().catch((error: unknown) => {
      if (!(error instanceof OstrelError)) throw error;
      throw new OstrelError(error.code, secrets.mask(error.message), { details: error.details });
    });
    return {
      ...textResult(secrets.mask(tabReport(context, page, page.snapshot))),
      structured: { url: secrets.mask(page.url), tab: page.tab },
    };
  },
});

/** Before it ran, the gate saw a handle in place of the site. Where that alone was asked about, it is not asked again. */
async function passFilledSite(context: ToolContext, given: string, site: string): Promise<void> {
  if (site === urlHost(given) || verdictFor(context, { capability: 'web', web: 'tab' }) !== 'open') return;
  const step = { name: 'browser.open', args: { url: given, site }, effect: { summary: `Open ${given} on ${site}` } };
  await passGate(step, [{ capability: 'web', site }], context);
}
